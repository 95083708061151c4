/**
 * Loads the page anew when its own files are gone: a browser that restores a tab takes the page as it was before an update.
 * Inlined into the head, because the page may have no other script.
 */
import { buildIn } from '../../common/page-build.ts';
import { BUILD, loadBuild } from './build.ts';

async function findNewBuild() {
  const reply = await fetch('/', { cache: 'no-store' });
  // The files aren't gone, but the login has ended.
  if (reply.status === 401) return location.replace('/login');
  const build = buildIn(await reply.text());
  if (build && build !== BUILD) loadBuild(build);
}

addEventListener(
  'error',
  ({ target }) => {
    const isFile = target instanceof HTMLScriptElement || target instanceof HTMLLinkElement;
    // What the user has begun isn't interrupted: the header then offers them the new page.
    if (!isFile || navigator.userActivation?.hasBeenActive) return;
    // Without a server, the page stays as it is.
    findNewBuild().catch(() => {});
  },
  true,
);
