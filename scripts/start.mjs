import { become, build, installDependencies, SERVER } from './setup.mjs';

installDependencies();
build();
become(SERVER);
