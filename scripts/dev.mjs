/** As `npm start`, but page and server are built anew at every change; reload the page to see it. */
import { become, buildPage, installDependencies } from './setup.mjs';

installDependencies();
buildPage();
become(['node_modules/vite/bin/vite.js', 'build', '--watch', '--logLevel', 'warn']);
become(['--watch', 'server/main.ts']);
