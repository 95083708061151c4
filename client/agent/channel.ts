/** Which way a model can ask for operations: by calling tools, or by writing tags into its reply. */
import { toolsAllowedFor } from '../chat/providers/refusals.ts';
import type { ChatTarget } from '../chat/types.ts';

/** Offering tools proves nothing: some gateways drop them without a word. */
let toolsWork = false;

/** A tool that the model called has returned. */
export function noteToolsWork() {
  toolsWork = true;
}

/** Until tools are known to work, the prompt for this model also teaches the tags. */
export const shouldTeachTags = ({ baseUrl, model }: ChatTarget) => !toolsWork || !toolsAllowedFor(baseUrl, model);
