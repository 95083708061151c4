/** Tells commands that only show what is there. */

/** Arguments that lead to no other command, and into no file. */
const PLAIN = String.raw`(?: [^$\x60|&;<>(){}\n]*)?`;
/** One file or folder. */
const PATH = String.raw`(?:"[^"$\x60*?\n]+"|'[^'*?\n]+'|[^\s"'$\x60|&;<>(){},*?]+)`;
/** A word that is no option, however the shell reads it. */
const SOUGHT = String.raw`(?:"[^-"$\x60\\\n][^"$\x60\\\n]*"|'[^-'\n][^'\n]*'|[^-\s"'$\x60|&;<>(){}\\][^\s"'$\x60|&;<>(){}\\]*)`;
/** What leaves out some of the lines. */
const CHOSEN_LINES = String.raw`(?: \| (?:grep(?: -\w+)* ${SOUGHT}|(?:head|tail)(?: (?:-n ?|-)\d+)?))*`;

/**
 * Commands that show what is there, as it is. Whoever joins two texts without a gap, or formats one, can compose an address
 * from them.
 */
const SHOWING = new RegExp(
  `^(?:cd ${PATH}(?: &&|;) )?(?:${[
    `(?:ls|dir|pwd|whoami|hostname|uname|which|where|du|df|wc|grep|findstr|select-string|get-childitem|gci)${PLAIN}`,
    `(?:cat|type|head|tail|get-content|gc)(?: -[a-z]+)* ${PATH}(?: -encoding \\w+)?`,
    String.raw`(?:head|tail) (?:-n ?|-)\d+ ${PATH}`,
    String.raw`find(?: -(?:i?name|i?path|type|size|mtime|mmin|maxdepth|\d+)| ${SOUGHT})*`,
    String.raw`git(?: -C ${PATH})? (?:(?:status|remote|branch|log|diff)(?: -[\w-]+)*|remote get-url [\w-]+|config --get [\w.-]+)`,
    String.raw`[\w.-]+ (?:-v|--version)|date|uptime|free(?: -\w)?`,
  ].join('|')})(?: 2> ?(?:/dev/null|\\$null))?${CHOSEN_LINES}$`,
  'i',
);

/** Whether a command only shows something, so that nothing in its output is her own work. */
export const onlyShows = (command: unknown): boolean => typeof command === 'string' && SHOWING.test(command.trim());
