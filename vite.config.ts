import { hash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import { build, defineConfig, type Plugin, type UserConfig } from 'vite';
import manifest from './package.json' with { type: 'json' };
import { ANNOUNCEMENTS, packStore, PLUGINS } from './store/pack.ts';

/** The code of a module and all it imports, as one plain script. */
async function bundle(entry: string): Promise<string> {
  const output = await build({
    configFile: false,
    logLevel: 'warn',
    build: { write: false, minify: true, lib: { entry, formats: ['iife'], name: 'head' } },
  });
  const chunks = [output].flat().flatMap((result) => ('output' in result ? result.output : []));
  const script = chunks.find((chunk) => chunk.type === 'chunk');
  if (!script) throw new Error(`nothing built from ${entry}`);
  return script.code.trim();
}

/**
 * Puts together the page: its regions, `<template data-inline="./x.html">`, and what must work
 * before anything has loaded, `<script data-inline="./x.ts">` and `<style data-inline="./x.css">`.
 */
async function inline(html: string, filename: string): Promise<string> {
  let page = html;
  for (const [tag, element, source] of html.matchAll(/<(script|style|template) data-inline="([^"]+)"><\/\1>/g)) {
    const file = resolve(filename, '..', source as string);
    const code = element === 'script' ? await bundle(file) : await readFile(file, 'utf8');
    // A region may consist of regions itself.
    const inlined =
      element === 'template'
        ? await inline(code.trim(), file)
        : `<${element}>${code.replaceAll('</', '<\\/')}</${element}>`;
    page = page.replace(tag, () => inlined);
  }
  return page;
}

/**
 * What `data-key-field` stands for: the field's value is a key. As a password field, browsers would offer to save the key as
 * the access password, and fill that in as a key. Shown as dots by `client/styles/inline.css`.
 */
const KEY_FIELD =
  'data-key-field type="text" inputmode="url" autocomplete="off" autocapitalize="off" autocorrect="off" spellcheck="false" ' +
  'data-1p-ignore data-lpignore="true" data-bwignore data-form-type="other"';

function inlineIntoPage(): Plugin {
  return {
    name: 'inline-into-page',
    transformIndexHtml: {
      order: 'pre',
      handler: async (html, { filename }) =>
        (await inline(html, filename))
          .replaceAll('%VERSION%', manifest.version)
          .replaceAll(/(?<=<input [^>]*)data-key-field/g, KEY_FIELD),
    },
  };
}

/** Has the browser fetch what follows the first frame (`client/rest.ts`) together with what that frame needs. */
function fetchRestAhead(): Plugin {
  return {
    name: 'fetch-rest-ahead',
    transformIndexHtml: {
      order: 'post',
      handler: (_, { bundle = {} }) =>
        Object.values(bundle)
          .filter((file) => file.type === 'chunk' && file.facadeModuleId?.endsWith('/client/rest.ts'))
          .map(({ fileName }) => ({
            tag: 'link',
            attrs: { rel: 'modulepreload', crossorigin: true, fetchpriority: 'low', href: `/${fileName}` },
          })),
    },
  };
}

/** Names the page's build in the page, by all that it consists of: the names of its files bear their fingerprints. */
function nameBuild(): Plugin {
  return {
    name: 'name-build',
    transformIndexHtml: {
      order: 'post',
      handler: (html) => html.replace('%BUILD%', hash('sha256', html).slice(0, 16)),
    },
  };
}

/** The page comes with a small plug-in store, which works without a network. */
function addStore(): Plugin {
  return {
    name: 'add-store',
    buildStart() {
      this.addWatchFile(PLUGINS);
      this.addWatchFile(ANNOUNCEMENTS);
    },
    generateBundle() {
      const files = packStore(PLUGINS, (text) => this.warn(text));
      for (const [path, source] of files) this.emitFile({ type: 'asset', fileName: `store/${path}`, source });
    },
  };
}

const page: UserConfig = {
  root: 'client',
  plugins: [inlineIntoPage(), fetchRestAhead(), nameBuild(), tailwindcss(), addStore()],
  build: {
    outDir: '../dist',
    emptyOutDir: true,
    // README names them, too.
    target: ['chrome120', 'edge120', 'firefox125', 'safari17.4', 'ios17.4'],
    // In kB. It comes from the user's own computer.
    chunkSizeWarningLimit: 1000,
    // On a slow machine, `npm start` would tell a newcomer how long each plugin took.
    rolldownOptions: { checks: { pluginTimings: false } },
  },
};

/**
 * One file with all that the server imports, and one for its worker: they start in half the time and memory
 * that Node takes to read the sources. They aren't minified, so stack traces in the log can be read without a
 * source map, which would cost 8 MB.
 */
const server: UserConfig = {
  publicDir: false,
  // It finds its own files beside it.
  ssr: { noExternal: true, external: ['playwright-core', '@hyzyla/pdfium'] },
  build: {
    outDir: 'dist-server',
    // All files lie side by side: the server finds its worker there.
    assetsDir: '',
    emptyOutDir: true,
    target: 'node24',
    rolldownOptions: { input: ['server/main.ts', 'server/file-worker.ts'] },
  },
};

export default defineConfig(({ isSsrBuild }) => (isSsrBuild ? server : page));
