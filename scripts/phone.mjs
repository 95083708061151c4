/** Starts the phone edition on a simulated phone. It runs from its sources: only what an app would hold is built. */
import { installDependencies } from './install.mjs';
import { become } from './run.mjs';
import { build } from './setup.mjs';

installDependencies();
build();
// Node calls the function experimental by which it takes the types out of what browsers load.
become(['--disable-warning=ExperimentalWarning', 'phone/main.ts']);
