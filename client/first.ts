/** Evaluated before all other modules, so that their errors are logged too. */
import { installLogForwarding } from './platform/log-forwarding/index.ts';

installLogForwarding();
