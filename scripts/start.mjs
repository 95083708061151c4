import { become, buildPage, installDependencies } from './setup.mjs';

installDependencies();
buildPage();
become(['server/main.ts']);
