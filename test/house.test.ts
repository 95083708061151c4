import { globSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { expect, test } from 'vitest';

const ROOT = join(import.meta.dirname, '..');

/** From bottom to top, as ARCHITECTURE.md tells it. */
const FLOORS = [
  'common',
  'client/base',
  'client/head',
  'client/ui',
  'client/platform',
  'client/state',
  'client/chat',
  'client/conversation',
  'client/settings',
  'client/memory',
  'client/speech',
  'client/mods',
  'client/market',
  'client/agent',
  'client/agent-exec',
  'client/services',
  'client/shell',
  'client/first.ts',
  'client/globals.ts',
  'client/main.ts',
];

const files = globSync('{common,client,server}/**/*.ts', { cwd: ROOT }).filter(
  (file) => !file.endsWith('.test.ts') && !file.endsWith('.d.ts'),
);

const imports = new Map(
  files.map((file) => {
    const code = readFileSync(join(ROOT, file), 'utf8');
    const found = [
      ...code.matchAll(/^\s*(?:import|export)\b[^'"]*?from\s*['"](\.[^'"]+)['"]|\bimport\(?\s*['"](\.[^'"]+)['"]/gm),
    ];
    return [file, found.map((match) => relative(ROOT, join(ROOT, dirname(file), (match[1] ?? match[2]) as string)))];
  }),
);

const floorOf = (file: string) => FLOORS.findIndex((floor) => file === floor || file.startsWith(`${floor}/`));

test('imports point down', () => {
  const wrong: string[] = [];
  for (const [file, targets] of imports) {
    for (const target of targets) {
      const allowed = file.startsWith('server/')
        ? target.startsWith('server/') || target.startsWith('common/')
        : floorOf(target) >= 0 && floorOf(target) <= floorOf(file);
      if (!allowed) wrong.push(`${file} → ${target}`);
    }
  }
  expect(files.filter((file) => !file.startsWith('server/') && floorOf(file) < 0)).toEqual([]);
  expect(wrong).toEqual([]);
});

test('no file imports itself by a detour', () => {
  const circles: string[] = [];
  const done = new Set<string>();
  const visit = (file: string, path: string[]) => {
    if (path.includes(file)) circles.push([...path.slice(path.indexOf(file)), file].join(' → '));
    if (path.includes(file) || done.has(file)) return;
    for (const target of imports.get(file) ?? []) visit(target, [...path, file]);
    done.add(file);
  };
  for (const file of files) visit(file, []);
  expect(circles).toEqual([]);
});
