const SCENE_LINE = /^[ \t]*<scene>[^<\r\n]{0,64}<\/scene>[ \t]*$/gim;

/** What of a message is shown. Lines that only set the scene are for plug-ins; in a code block they are code. */
export function messageDisplayText(text: string): string {
  return text
    .split(/(```[\s\S]*?```)/)
    .map((part, index) => (index % 2 ? part : part.replace(SCENE_LINE, '')))
    .join('')
    .trim();
}
