/** Which build of the page this is, and the way to another one. */

export const BUILD = document.querySelector<HTMLMetaElement>('meta[name="build"]')?.content ?? '';

const KEY = 'ostrel_loaded_build';

/**
 * Loads the page anew, to get this build. False if that was tried before, so that nothing on the way that keeps the old one
 * can make the page load for ever.
 */
export function loadBuild(build: string): boolean {
  try {
    if (sessionStorage.getItem(KEY) === build) return false;
    sessionStorage.setItem(KEY, build);
  } catch {
    // Where the page can't store anything, it wouldn't know that it has tried.
    return false;
  }
  location.reload();
  return true;
}
