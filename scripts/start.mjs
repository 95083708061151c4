import { installDependencies } from './install.mjs';
import { become, build, SERVER } from './setup.mjs';

installDependencies();
build();
become(SERVER);
