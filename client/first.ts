/** Evaluated before all other modules: their errors are logged too, and in the phone app their requests find the server. */
import { HAS_EMBEDDED_SERVER } from './platform/edition.ts';
import { installLogForwarding } from './platform/log-forwarding/index.ts';
import { startPhone } from './platform/phone/index.ts';

installLogForwarding();
if (HAS_EMBEDDED_SERVER) startPhone();
