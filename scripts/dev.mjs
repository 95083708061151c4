/**
 * Builds the page again and restarts the server at every change. Open pages notice that, and load themselves anew.
 * The server runs from its sources: no build has to end before it restarts.
 */
import { viteBuild } from './builder.mjs';
import { installDependencies } from './install.mjs';
import { become } from './run.mjs';
import { buildPage } from './setup.mjs';

installDependencies();
buildPage();
become([...viteBuild(), '--watch']);
// Node by itself would only watch what the server imports, and not the files of its worker.
become(['--watch-path=server', '--watch-path=common', 'server/main.ts']);
