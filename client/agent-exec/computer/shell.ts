import { agentRootsText } from './roots.ts';

/** Whether commands there run in PowerShell, as on Windows, and not in `sh`. The paths of its folders tell. */
export const runsPowerShell = () => / = ([a-z]:|\\\\)/i.test(agentRootsText());
