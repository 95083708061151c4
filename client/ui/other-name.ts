import { showCustomPrompt } from './dialogs.ts';

/**
 * Asks for another name for something. Null unless the user enters one: while the question was open, another device may
 * have changed a name that they leave as it is.
 */
export async function askForOtherName(question: string, name = ''): Promise<string | null> {
  const answer = (await showCustomPrompt(question, name))?.trim();
  return answer && answer !== name.trim() ? answer : null;
}
