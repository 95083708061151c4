/** As `npm start`, but page and server are built anew at every change; reload the page to see it. */
import { become, installDependencies } from './setup.mjs';

installDependencies();
become(['node_modules/vite/bin/vite.js', 'build', '--watch', '--logLevel', 'warn']);
become(['--watch-path=server', '--watch-path=common', 'server/main.ts']);
