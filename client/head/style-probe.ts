/** Switches on the built-in fallback styles when the page's style sheet did not arrive. */
function probeStyleRuntime() {
  if (document.body.classList.contains('fallback-ready')) return;
  const probe = document.createElement('div');
  probe.className = 'hidden';
  document.body.append(probe);
  const works = getComputedStyle(probe).display === 'none';
  probe.remove();
  if (works) return;
  document.body.classList.add('fallback-ready');
  console.warn('[UI] 样式没有加载成功，已启用内置的备用样式');
}

addEventListener('load', probeStyleRuntime);
setTimeout(probeStyleRuntime, 2500);
