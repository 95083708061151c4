/*
 * Installs the dependencies, builds the program, then serves it, in that order.
 */
import { installDependencies } from './install.mjs';
import { serve } from './run.mjs';
import { build } from './setup.mjs';

installDependencies();
build();
serve();
