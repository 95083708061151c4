import { installDependencies } from './install.mjs';
import { become, SERVER } from './run.mjs';
import { build } from './setup.mjs';

installDependencies();
build();
become(SERVER);
