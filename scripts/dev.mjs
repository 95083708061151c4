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
become(['--watch', 'server/main.ts']);
