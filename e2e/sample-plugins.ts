import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';

/** One of everything that a plugin can bring. */
export const READING_LIST = join(import.meta.dirname, '../packages/plugin-host/sample/reading-list');

const BOOKS = ['Dune', 'Solaris', 'The Left Hand of Darkness'];

/** Something for it to show. */
export function writeReading(workspace: string): void {
  const reading = join(workspace, 'Data/Reading');
  mkdirSync(reading);
  for (const title of BOOKS) writeFileSync(join(reading, `${title}.md`), `# ${title}\n`);
  writeFileSync(join(reading, 'Papers.bib'), '@book{lamps,\n  title = {On lamps},\n}\n');
}

/** A plugin that does not come back from the first letter. Answers its folder, beside the workspace. */
export function writeSlowPlugin(workspace: string): string {
  const folder = join(workspace, '../slow-hands');
  mkdirSync(folder);
  const manifest = {
    id: 'slow-hands',
    name: 'Slow hands',
    version: '1.0.0',
    description: 'Thinks about every letter.',
    author: { name: 'Ida Holm' },
    minAppVersion: '0.0.0',
    corvelaneApi: 1,
    extension: { editor: 'editor.js' },
  };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'editor.js'), 'cvl.editor.onType(() => { for (;;); });');
  return folder;
}

/** From any screen to the installed and enabled plugin. */
export async function installPlugin(page: Page, folder: string, name: string): Promise<void> {
  await page.evaluate(() => (location.hash = '#/settings'));
  await page.getByRole('button', { name: 'Plugins', exact: true }).press('Enter');
  await page.getByRole('button', { name: 'Install plugin…' }).press('Enter');
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Source').fill(`local:${folder}`);
  await dialog.getByRole('button', { name: 'Install', exact: true }).click();
  await page.getByRole('article', { name }).getByText('Enabled', { exact: true }).waitFor();
}
