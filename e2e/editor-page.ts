import { build } from 'esbuild';
import { globSync } from 'node:fs';
import type { Browser, Page } from 'playwright-core';

/** What an editor page has beside its editor. */
declare global {
  var createEditor: typeof import('../src/renderer/parts/editor/create-editor.ts').createEditor;
  var runCommand: typeof import('../src/renderer/parts/editor/commands/commands.ts').runCommand;
  var editor: import('../src/renderer/parts/editor/options.ts').EditorHandle;
}

const STYLES = ['tokens', 'base', 'icon', 'fields', 'buttons', 'editor']
  .map((name) => `src/renderer/styles/${name}.css`)
  .concat(globSync('src/renderer/styles/editor-*.css').toSorted());
const ENTRY = `
  import { runCommand } from './src/renderer/parts/editor/commands/commands.ts';
  import { createEditor } from './src/renderer/parts/editor/create-editor.ts';
  ${STYLES.map((file) => `import './${file}';`).join('\n')}
  Object.assign(globalThis, { createEditor, runCommand });
`;

/** Bundles the page editor without the rest of the window, which takes a fraction of a second. */
async function bundleEditor(more: string): Promise<{ script: string; style: string }> {
  const { outputFiles } = await build({
    stdin: { contents: ENTRY + more, resolveDir: process.cwd(), loader: 'ts' },
    bundle: true,
    write: false,
    outdir: 'out',
    format: 'iife',
    minify: true,
    target: 'es2022',
    define: { 'process.env.NODE_ENV': '"production"' },
    loader: { '.woff2': 'dataurl', '.woff': 'empty', '.ttf': 'empty' },
    logLevel: 'error',
  });
  const text = (extension: string): string => outputFiles.find(({ path }) => path.endsWith(extension))?.text ?? '';
  return { script: text('.js'), style: text('.css') };
}

/** A page with nothing but the editor's script, `more` that a test needs, and an element to put an editor in. */
export async function openEditorPage(browser: Browser, more = ''): Promise<Page> {
  const { script, style } = await bundleEditor(more);
  const page = await browser.newPage({ viewport: { width: 900, height: 800 }, locale: 'en-US' });
  await page.setContent(
    `<!doctype html><html data-theme="light"><body><main style="height: 100vh"></main></body></html>`,
  );
  await page.addStyleTag({ content: style });
  await page.addScriptTag({ content: script });
  return page;
}
