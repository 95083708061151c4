import { Console } from 'node:console';
import { Writable } from 'node:stream';

/** How many characters may wait to be printed. */
const MOST_WAITING = 1_000_000;

/**
 * Has the parent process print what this one says. Whoever writes to a terminal has to wait while text is selected in
 * it on Windows, and after Ctrl+S elsewhere, and that must not be the server. What would be too much to keep until then
 * is left out.
 */
export function printThroughParent() {
  let waiting = 0;
  let missing = 0;

  function send(stream: 'stdout' | 'stderr', text: string) {
    waiting += text.length;
    // Without the parent, nobody reads it.
    process.send!({ stream, text }, undefined, undefined, () => {});
  }

  process.on('message', (printed: number) => {
    waiting -= printed;
    if (waiting > 0 || missing === 0) return;
    send('stdout', `（终端停住的时候，有 ${missing} 条没有显示，日志里都有）\n`);
    missing = 0;
  });

  const through = (stream: 'stdout' | 'stderr') =>
    new Writable({
      decodeStrings: false,
      write(text: string, _encoding, done) {
        if (missing > 0 || waiting > MOST_WAITING) missing++;
        else send(stream, text);
        done();
      },
    });
  globalThis.console = new Console({ stdout: through('stdout'), stderr: through('stderr') });
  process.on('warning', (warning) => console.warn(String(warning)));
}
