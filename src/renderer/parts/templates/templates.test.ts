import type { TemplateIndexEntry, TemplateWrite } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { artifactDisplayName, groupByCategory, isNewerVersion } from './catalogue.ts';
import { writeGroups } from './install-writes.ts';
import { searchTemplates } from './template-connectors.ts';
import { askLines, defaultTemplateSettings, destinationProblem } from './template-settings.ts';

const entry = (name: string, more: Partial<TemplateIndexEntry> = {}): TemplateIndexEntry =>
  ({ name, summary: '', tags: [], needs: [], category: 'sales', ...more }) as TemplateIndexEntry;
const names = (entries: readonly TemplateIndexEntry[]): string[] => entries.map(({ name }) => name);

test('templates stand by category, in the order of the gallery', () => {
  const groups = groupByCategory([entry('Offers'), entry('Desk', { category: 'first-week' }), entry('Letters')]);
  expect(groups.map(({ label, entries }) => [label, ...names(entries)])).toEqual([
    ['First week', 'Desk'],
    ['Sales', 'Offers', 'Letters'],
  ]);
});

test.each([
  ['  ', ['Offers', 'Prices']],
  [' OFF', ['Offers']],
  ['shopping', ['Prices']],
  ['google cal', ['Prices']], // as the connector is called
  ['lanterns', []],
])('searching for "%s"', (query, found) => {
  const entries = [entry('Offers'), entry('Prices', { tags: ['Shopping'], needs: ['google-calendar', 'own-one'] })];
  expect(names(searchTemplates(entries, query))).toEqual(found);
});

test.each([
  ['1.10.0', '1.9.0', true],
  ['1.2.0', '1.2.0', false],
  ['1.9.9', '2.0.0', false],
])('%s came after %s: %s', (version, than, isNewer) => expect(isNewerVersion(version, than)).toBe(isNewer));

test('an artifact goes by its name', () => {
  expect(['Board.HTML', 'a.b.htm', 'Notes.md'].map(artifactDisplayName)).toEqual(['Board', 'a.b', 'Notes.md']);
});

test('an install begins with the name of the template and the answers that it proposes', () => {
  const ask = { label: '', help: '' };
  const asks = [
    { ...ask, key: 'parts', kind: 'list' as const },
    { ...ask, key: 'team', kind: 'text' as const },
    { ...ask, key: 'shop', kind: 'text' as const, default: 'Acme' },
  ];
  expect(defaultTemplateSettings({ name: 'Prices', destination: 'folder', asks })).toEqual({
    destination: 'Prices',
    asks: { parts: [], team: '', shop: 'Acme' },
  });
  expect(defaultTemplateSettings({ name: 'Prices', destination: 'root', asks: [] }).destination).toBe('');
  expect(askLines(' oak \r\n\n linen')).toEqual(['oak', 'linen']);
});

test.each([
  ['Our prices', true],
  ['  ', false],
  ['Shop/Prices', false],
  ['Shop\\Prices', false],
  ['Wait..', false],
])('as a folder "%s" will do: %s', (name, fits) => {
  expect(destinationProblem('folder', name) === null).toBe(fits);
  expect(destinationProblem('root', name)).toBeNull();
});

test('writes stand by kind, in the order in which each kind comes first', () => {
  const write = (kind: TemplateWrite['kind'], target: string) => ({ kind, target, outcome: 'new' as const });
  const writes = [write('folder', 'A'), write('page', 'A/a.md'), write('folder', 'A/B'), write('agent', 'Buyer')];
  expect(writeGroups(writes).map(({ label, writes }) => [label, ...writes.map(({ target }) => target)])).toEqual([
    ['Folders', 'A', 'A/B'],
    ['Pages', 'A/a.md'],
    ['Agents', 'Buyer'],
  ]);
});
