/** A small MCP server. Its arguments name its bad habits. */
import { spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';

const habits = process.argv.slice(2);
const has = (habit) => habits.includes(habit);
/** Which calls have begun to wait, and which were cancelled. */
const heard = [];
/**
 * One message per line: JSON.stringify escapes line breaks inside texts, so the line break at the
 * end is the only one.
 */
const say = (message) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

if (has('crashes')) {
  console.error(`Error: ${process.env.API_TOKEN} is wrong\n    at main (index.js:1:1)`);
  process.exit(3);
}
const { BROKEN_PACKAGE, TIDY_MS, TIDIED } = process.env;
// The start fails for as long as this file exists, with the last argument as the complaint. Once
// it is removed, the same command works.
if (BROKEN_PACKAGE && existsSync(BROKEN_PACKAGE)) {
  console.error(habits.at(-1));
  process.exit(1);
}
// A handler replaces the default end on SIGTERM. The file appears only if the process is left
// alone for TIDY_MS milliseconds after the signal.
if (TIDIED)
  process.on('SIGTERM', () =>
    setTimeout(() => {
      writeFileSync(TIDIED, '');
      process.exit();
    }, Number(TIDY_MS)),
  );
if (has('child')) spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', ...habits], { stdio: 'ignore' });
if (has('stubborn')) setInterval(() => {}, 1000);
if (has('mute')) process.stdout.end();
// Plain text, JSON that is no message, JSON cut short, and an empty line.
if (has('babbles')) for (const line of ['ready!', '{"not": "a message"}', '{', '']) console.log(line);
/** Writes no faster than the other side reads: what piles up would end this program on a busy machine. */
const writeForEver = (stream, text) => stream.write(text, () => writeForEver(stream, text));
if (has('floods')) writeForEver(process.stdout, 'y\n'.repeat(500_000));
if (has('complains')) writeForEver(process.stderr, 'x'.repeat(1_000_000));

const tool = (name, inputSchema = { type: 'object', properties: {} }) => ({ name, description: name, inputSchema });
const TOOLS = {
  echo: ({ text }) => ({ content: [{ type: 'text', text }] }),
  environment: () => ({ content: [{ type: 'text', text: JSON.stringify(process.env) }] }),
  start: () => ({ content: [{ type: 'text', text: JSON.stringify([process.cwd(), ...habits]) }] }),
  fail: () => ({ content: [{ type: 'text', text: 'no such page' }], isError: true }),
  long: ({ length }) => ({ content: [{ type: 'text', text: 'x'.repeat(length) }] }),
  die: () => process.exit(4),
  // Returns undefined, for which `answer` sends no reply, so the call stays open. A cancellation
  // then makes `heard` tell "wait,cancelled".
  wait: () => void heard.push('wait'),
  heard: () => ({ content: [{ type: 'text', text: heard.join() }] }),
  // The notification goes out before the reply to this call. The new tool is the last key, so it
  // turns up on the second page of the list.
  learn() {
    TOOLS.learnt = TOOLS.heard;
    say({ method: 'notifications/tools/list_changed' });
    return TOOLS.heard();
  },
};

function answer({ id, method, params }) {
  switch (method) {
    case 'initialize': {
      const { protocolVersion } = params;
      const result = { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'small', version: '1' } };
      return say({ id, result });
    }
    case 'tools/list': {
      // The first page has echo, environment and start, the second the rest. There nextCursor is
      // undefined, which JSON leaves out, and that ends the list.
      const names = Object.keys(TOOLS);
      // In two pages.
      const [tools, nextCursor] = params?.cursor ? [names.slice(3)] : [names.slice(0, 3), '3'];
      return say({ id, result: { tools: tools.map((name) => tool(name)), nextCursor } });
    }
    case 'tools/call': {
      const result = TOOLS[params.name](params.arguments);
      return result && say({ id, result });
    }
    case 'notifications/cancelled':
      heard.push('cancelled');
  }
}

if (!has('silent') && !has('deaf'))
  createInterface({ input: process.stdin }).on('line', (line) => answer(JSON.parse(line)));
// Reads its input and drops it, so it gets no further than the end of that input.
if (has('silent')) process.stdin.resume();
// Doesn't even read, and the timer keeps it running when its input is closed.
if (has('deaf')) setInterval(() => {}, 1000);
