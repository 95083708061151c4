/** Whether the page's styles have arrived: they have exactly when the class `hidden` hides. */
export function hiddenWorks(): boolean {
  const probe = document.createElement('div');
  probe.className = 'hidden';
  probe.style.cssText = 'position:absolute;left:-9999px;top:0';
  document.body.append(probe);
  const works = getComputedStyle(probe).display === 'none';
  probe.remove();
  return works;
}
