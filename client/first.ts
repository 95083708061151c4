/** What must stand before any other module is evaluated, so that their failures are heard. */
import { installLogForwarding } from './platform/log-forwarding/index.ts';

installLogForwarding();
