/*
 * Writes small plugins and a few reading pages to disk for end-to-end tests, and installs a plugin
 * through the settings screen. The plugin writers hand their facts and script to `writePlugin`,
 * which makes a folder beside the workspace and returns its path. A test then passes that path to
 * `installPlugin`, together with the display name from the manifest, because the plugin's entry on
 * the page is found by that name.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';

/** One of everything that a plugin can bring. */
export const READING_LIST = join(import.meta.dirname, '../packages/plugin-host/sample/reading-list');

const BOOKS = ['Dune', 'Solaris', 'The Left Hand of Darkness'];

/** Something for it to show. */
export function writeReading(workspace: string): void {
  // `mkdirSync` runs without `recursive`, so `Data` must exist already and `Reading` must not: a
  // second call on the same workspace throws.
  const reading = join(workspace, 'Data/Reading');
  mkdirSync(reading);
  for (const title of BOOKS) writeFileSync(join(reading, `${title}.md`), `# ${title}\n`);
  writeFileSync(join(reading, 'Notes.txt'), 'On lamps, in short\n');
  writeFileSync(join(reading, 'Papers.bib'), '@book{lamps,\n  title = {On lamps},\n}\n');
}

/** Answers the plugin's folder, beside the workspace. */
function writePlugin(workspace: string, facts: { id: string; name: string }, files: Record<string, string>): string {
  // The id doubles as the folder name, so for a workspace at `/tmp/a/work` the id `echo` gives
  // `/tmp/a/echo`. An id that was written before throws at `mkdirSync`.
  const folder = join(workspace, '..', facts.id);
  mkdirSync(folder);
  // The facts are spread last, so they win over these defaults and may bring keys that the
  // parameter type does not list, such as `extension` and `contributes`. Callers pass them in a
  // variable, which TypeScript does not check for excess keys.
  const manifest = {
    version: '1.0.0',
    description: 'A plugin to try.',
    author: { name: 'Ida Holm' },
    minAppVersion: '0.0.0',
    corvelaneApi: 1,
    ...facts,
  };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  return folder;
}

/** A plugin that does not come back from the first letter. */
export function writeSlowPlugin(workspace: string): string {
  const facts = { id: 'slow-hands', name: 'Slow hands', extension: { editor: 'editor.js' } };
  // The loop has no exit, so the first call of this handler never returns. The key of the record
  // has to match the file named under `extension`.
  return writePlugin(workspace, facts, { 'editor.js': 'cvl.editor.onType(() => { for (;;); });' });
}

/** A plugin that says from where it was called: every menu, the chat, and the words that somebody types. */
export function writeEcho(workspace: string): string {
  // Command ids stand on the left and the menus that offer them on the right: `page` becomes `{
  // command: 'page', where: 'editor-context' }`.
  const places = { page: 'editor-context', file: 'file-context', row: 'tree-context' };
  const contributes = {
    commands: [...Object.keys(places), 'say'].map((id) => ({ id, title: `Echo the ${id}` })),
    menus: Object.entries(places).map(([command, where]) => ({ command, where })),
    slash: [{ token: 'echo', command: 'say' }],
    editor: { suggest: true },
  };
  // The script lists the four ids once more by hand, so a place added above must be added here
  // too. A call without `args` leaves the last part empty, since `join` writes undefined as
  // nothing, and the toast then ends in ` / `. Suggestions come for the exact prefix `ech` and for
  // no other.
  const main = `
    const told = (id) => ({ currentPage }, args) => cvl.ui.toast([id, currentPage, args?.text].join(' / '), 'success');
    export const commands = Object.fromEntries(['page', 'file', 'row', 'say'].map((id) => [id, told(id)]));
    export const suggest = ({ prefix }) => (prefix === 'ech' ? [{ label: 'echolocation', insert: 'echolocation' }] : []);
  `;
  const facts = { id: 'echo', name: 'Echo', extension: { main: 'main.js' }, contributes };
  return writePlugin(workspace, facts, { 'main.js': main });
}

/** From any screen to the installed and enabled plugin. */
export async function installPlugin(page: Page, folder: string, name: string): Promise<void> {
  await page.evaluate(() => (location.hash = '#/settings'));
  // Playwright matches names by substring unless `exact` is set, so a longer button name
  // containing this word would match as well.
  await page.getByRole('button', { name: 'Plugins', exact: true }).press('Enter');
  await page.getByRole('button', { name: 'Install plugin…' }).press('Enter');
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Source').fill(`local:${folder}`);
  await dialog.getByRole('button', { name: 'Install', exact: true }).click();
  // Resolves once the label is visible, so a test can use the plugin right after; if it does not
  // appear, the wait times out and rejects.
  await page.getByRole('article', { name }).getByText('Enabled', { exact: true }).waitFor();
}
