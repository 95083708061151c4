/*
 * Checks the structure of the program by reading its source as text, without running it. The paths
 * of the relative imports are collected once into a graph, on which most of the tests work; others
 * search the text for patterns. A test gathers the offenders and compares them with an empty list,
 * so a failure names the files.
 */
import { existsSync, globSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { expect, test } from 'vitest';

const ROOT = join(import.meta.dirname, '..');

/** From bottom to top, see ARCHITECTURE.md. */
const FLOORS = [
  'common',
  'client/base',
  'client/head',
  'client/ui',
  'client/platform',
  'client/state',
  'client/providers',
  'client/chat',
  'client/conversation',
  'client/settings',
  'client/memory',
  'client/speech',
  'client/plugins',
  'client/agent',
  'client/upkeep',
  'client/shell',
  'client/first.ts',
  'client/globals.ts',
  'client/rest.ts',
  'client/main.ts',
];

/**
 * Tests and type declarations are left out, so none of the rules below bind them.
 */
const files = globSync('{common,client,server}/**/*.ts', { cwd: ROOT }).filter(
  (file) => !file.endsWith('.test.ts') && !file.endsWith('.d.ts'),
);

const importsOf = new Map(
  files.map((file) => {
    const code = readFileSync(join(ROOT, file), 'utf8');
    // The first group catches `import` and `export … from`, also over several lines and for types;
    // the second catches `import './x'` and `import('./x')`. The path has to start with a dot, so
    // packages don't appear.
    const found = [
      ...code.matchAll(/^\s*(?:import|export)\b[^'"]*?from\s*['"](\.[^'"]+)['"]|\bimport\(?\s*['"](\.[^'"]+)['"]/gm),
    ];
    // Paths are made relative to the root, so that a target is spelled like the file it means:
    // `../base/a.ts` in `client/chat/b.ts` becomes `client/base/a.ts`. They stay in the order of
    // the source, which the test of the log relies on.
    return [file, found.map((match) => relative(ROOT, join(ROOT, dirname(file), (match[1] ?? match[2]) as string)))];
  }),
);
const imports = [...importsOf].flatMap(([file, targets]) =>
  targets.filter((target) => target.endsWith('.ts')).map((target) => ({ file, target })),
);

const listed = (wrong: typeof imports) => wrong.map(({ file, target }) => `${file} → ${target}`);
/**
 * Gives -1 for a file on no floor. The slash keeps a folder from matching another whose name
 * merely begins the same.
 */
const floorOf = (file: string) => FLOORS.findIndex((floor) => file === floor || file.startsWith(`${floor}/`));

test('imports point down', () => {
  // Imports within a floor are allowed. `client/ui` is 3 and `client/chat` 7, so chat may import
  // ui but not the reverse. Server files have no floor, so nothing outside the server can import
  // them.
  const wrong = imports.filter(({ file, target }) =>
    file.startsWith('server/')
      ? !target.startsWith('server/') && !target.startsWith('common/')
      : floorOf(target) < 0 || floorOf(target) > floorOf(file),
  );
  // A new folder outside the server must be entered in `FLOORS`, or it fails here.
  expect(files.filter((file) => !file.startsWith('server/') && floorOf(file) < 0)).toEqual([]);
  expect(listed(wrong)).toEqual([]);
});

test('errors of all modules are logged: the page loads the log first', () => {
  // Modules run in the order of their imports, so anything imported ahead of the log could fail
  // before it listens.
  expect(importsOf.get('client/main.ts')?.[0]).toBe('client/first.ts');
});

/** Of an import graph. */
function circlesIn(graph: ReadonlyMap<string, Iterable<string>>): string[] {
  const circles: string[] = [];
  const done = new Set<string>();
  const visit = (place: string, path: string[]) => {
    // Cuts off the way that led to the circle: with the path a, b, c and b again, it notes `b → c
    // → b`.
    if (path.includes(place)) circles.push([...path.slice(path.indexOf(place)), place].join(' → '));
    if (path.includes(place) || done.has(place)) return;
    for (const target of graph.get(place) ?? []) visit(target, [...path, place]);
    // Marked only after all its targets, so a place still being visited is recognised by the path
    // and not skipped as done.
    done.add(place);
  };
  for (const place of graph.keys()) visit(place, []);
  return circles;
}

test('no imports form a circle, nor do the folders of the server', () => {
  expect(circlesIn(importsOf)).toEqual([]);
  // `server/x/y.ts` becomes `server/x`, while a file directly in `server` stands for itself.
  const folderOf = (file: string) => file.split('/', 2).join('/');
  const folders = new Map<string, Set<string>>();
  for (const { file, target } of imports.filter(({ file }) => file.startsWith('server/'))) {
    const [from, to] = [folderOf(file), folderOf(target)];
    // Imports within a folder are skipped, since each would count as a circle of one.
    if (from !== to) folders.set(from, (folders.get(from) ?? new Set()).add(to));
  }
  expect(circlesIn(folders)).toEqual([]);
});

test('what the page shows first does without the settings, the memory, the voice and the agent, which load later', () => {
  // A set also yields what is added during the loop, so this follows the imports to their end.
  // Dynamic imports are in the graph too, so `client/rest.ts` is left out by name.
  const first = new Set(['client/main.ts']);
  for (const file of first)
    for (const target of importsOf.get(file) ?? []) if (target !== 'client/rest.ts') first.add(target);
  const later = /^client\/(settings|memory|speech|agent)\//;
  expect(listed(imports.filter(({ file, target }) => first.has(file) && later.test(target)))).toEqual([]);
});

test('state, providers, chat and what is remembered open no dialogs: they tell what happened, and screens ask and show', () => {
  const records = /^client\/(state|providers|chat|memory\/(?!page\/))/;
  const wrong = imports.filter(({ file, target }) => records.test(file) && target.startsWith('client/ui/'));
  expect(listed(wrong)).toEqual([]);
});

test('only plug-ins read `messages` of a conversation, for which the page stands still until all are there', () => {
  const mayRead = /^client\/(?:state\/conversation-records\.ts|plugins\/host\/)/;
  // Also catches a spread of the whole conversation, which reads `messages` along with the rest.
  // Spreading one of its other properties, as in `...conversation.tags`, is allowed.
  const reading = /onversation(?:\([^()]*\))?\??\.messages\b|\.\.\.conversation\b(?!\.)/;
  const wrong = files
    .filter((file) => file.startsWith('client/') && !mayRead.test(file))
    .filter((file) => reading.test(readFileSync(join(ROOT, file), 'utf8')));
  expect(wrong).toEqual([]);
});

test('only the table of services names a host, so that page and server know every service', () => {
  // Searches the whole text, comments included. A host needs a dot and an ending of letters, so
  // `localhost` and numeric addresses don't match.
  const hosts = files
    .filter((file) => file !== 'common/services.ts')
    .flatMap((file) => [...readFileSync(join(ROOT, file), 'utf8').matchAll(/https?:\/\/[\w.-]+\.[a-z]{2,}/gi)])
    .map(([host]) => host);
  expect(hosts.filter((host) => !host.endsWith('example.com'))).toEqual([]);
});

test('the files that ARCHITECTURE.md names are there', () => {
  const text = readFileSync(join(ROOT, 'ARCHITECTURE.md'), 'utf8');
  const paths = [...text.matchAll(/`([\w-]+\/[\w/-]*(?:\.ts)?)`/g)].map(([, path]) => path as string);
  // A path may be written from the root or from `client`, and is missing only if it is in neither.
  const isMissing = (path: string) => [ROOT, join(ROOT, 'client')].every((from) => !existsSync(join(from, path)));
  // Without this, a change in how the document writes paths would leave nothing to check, and the
  // test would pass.
  expect(paths).not.toEqual([]);
  expect(paths.filter(isMissing)).toEqual([]);
});
