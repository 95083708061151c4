/** Whether the page's style sheet has loaded: only then does the class `hidden` hide an element. */
export function areStylesLoaded(): boolean {
  const probe = document.createElement('div');
  probe.className = 'hidden';
  probe.style.cssText = 'position:absolute;left:-9999px;top:0';
  document.body.append(probe);
  const works = getComputedStyle(probe).display === 'none';
  probe.remove();
  return works;
}
