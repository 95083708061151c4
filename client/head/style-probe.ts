/** Switches on the built-in fallback styles when the page's style sheet has not loaded. */
import { areStylesLoaded } from './styles-loaded.ts';

function probeStyleRuntime() {
  if (document.body.classList.contains('fallback-ready') || areStylesLoaded()) return;
  document.body.classList.add('fallback-ready');
  console.warn('[UI] 样式没有加载成功，已启用内置的备用样式');
}

addEventListener('load', probeStyleRuntime);
setTimeout(probeStyleRuntime, 2500);
