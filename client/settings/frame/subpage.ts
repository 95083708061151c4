/** Shows single sections on a page of their own. They are moved there and back, so unsaved edits in them are kept. */

/** The sections on this page and where each belongs, in the order in which they were moved. */
let places: { section: HTMLElement; parent: Node; next: Node | null }[] = [];

/** Shows these sections on a page of their own. Returns false if there is none of them. */
export function openSectionSubpage(sectionIds: readonly string[], title: string): boolean {
  closeSettingsSubpage();
  const sections = sectionIds.flatMap((id) => document.getElementById(id) ?? []);
  if (sections.length === 0) return false;
  for (const section of sections) {
    places.push({ section, parent: section.parentNode!, next: section.nextSibling });
    subpage().append(section);
  }
  document.getElementById('settingsSubpageTitle')!.textContent = title;
  showSubpage(true);
  return true;
}

export function closeSettingsSubpage() {
  // The order is reversed, so that each section finds its next sibling in place.
  for (const { section, parent, next } of places.reverse())
    parent.insertBefore(section, next?.parentNode === parent ? next : null);
  places = [];
  showSubpage(false);
}

/** The title of the sections on this page; empty while there are none. */
export const subpageTitle = () =>
  places.length > 0 ? document.getElementById('settingsSubpageTitle')!.textContent : '';

export function startSettingsSubpage() {
  document.getElementById('settingsSubpageBack')!.addEventListener('click', closeSettingsSubpage);
}

const subpage = () => document.getElementById('settingsSubpage')!;

function showSubpage(isShown: boolean) {
  const content = document.getElementById('settingsContent')!;
  if (content.classList.toggle('subpage-open', isShown)) content.scrollTop = 0;
  for (const part of [subpage(), document.getElementById('settingsSubpageHead')!])
    part.classList.toggle('hidden', !isShown);
}
