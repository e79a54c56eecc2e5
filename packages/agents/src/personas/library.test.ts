/*
 * Checks the shipped library files against the code that reads them and the pages made from them.
 * Importing the library already parses each listed file, so a broken one fails before a test runs.
 * The tests then compare the list with the folder, send each entry through rendering and parsing,
 * and try the schema with one wrong field at a time.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isValidCron } from '@corvelane/protocol/util/cron';
import { expect, test } from 'vitest';
import { AGENT_LIBRARY, LibraryFile, parseLibraryEntry, renderLibraryAgentPage } from './library.ts';
import { parsePersona } from './pages.ts';

const headings = (text: string): string[] => Array.from(text.matchAll(/^## (.+)$/gm), ([, heading]) => heading!);

test('every agent of the library is complete, and becomes an agent of the workspace', () => {
  const files = readdirSync(join(import.meta.dirname, 'library')).map((name) => name.replace(/\.md$/, ''));
  // Both sides are sorted because the library keeps its display order. A slug without a file would
  // have thrown on import, so this catches a file that is not listed, or a slug listed twice.
  expect(AGENT_LIBRARY.map(({ listing }) => listing.slug).toSorted()).toEqual(files.toSorted());
  for (const entry of AGENT_LIBRARY) {
    const { slug, schedule, role, spaces } = entry.listing;
    const sections = headings(entry.instructions);
    expect(sections.at(-1), slug).toBe('Working rules');
    // The section must be there exactly when the listing has a schedule; either one alone fails.
    expect(sections.includes('On each scheduled run'), slug).toBe(schedule !== undefined);
    expect(schedule === undefined || isValidCron(schedule), slug).toBe(true);
    const persona = parsePersona(`team:Agents/${slug}.md`, renderLibraryAgentPage(entry, schedule));
    expect(persona, slug).toMatchObject({
      library: slug,
      role,
      spaces,
      trusted: false,
      instructions: entry.instructions,
    });
    // Without a schedule the right side is undefined, so the page must then have no routine at
    // all.
    expect(persona?.routine, slug).toEqual(schedule && { schedule });
  }
});

test('an entry tells what it searches and what it creates; its page has a routine only when asked', () => {
  const brief = AGENT_LIBRARY.find(({ listing }) => listing.slug === 'morning-brief')!;
  expect(brief.listing.web).toBe(true);
  expect(brief.creates).toMatchObject([
    { kind: 'folder', path: 'News' },
    { kind: 'page', path: 'News/Watchlist.md' },
  ]);
  // Only the second argument brings a routine, not the listing's own schedule. The word must not
  // occur in the instructions either, as the whole page is searched.
  expect(renderLibraryAgentPage(brief)).not.toContain('routine');
  expect(AGENT_LIBRARY[0]!.listing.web).toBe(false);
});

test.each([
  [{ scheduledRun: 'Works.' }, 'schedule and scheduledRun come together'],
  [{ color: '#fff' }, 'color must be #rrggbb'],
  [{ mood: 'sunny' }, 'mood'],
  [{ creates: ['Notes'] }, 'a folder must end in'],
])('a library file with %o is refused', (change, message) => {
  const file = { name: 'A', section: 'team', role: 'B', description: 'C', icon: 'bot', color: '#123456' };
  // The unchanged file has to pass first, so that a refusal below can only come from the change.
  expect(LibraryFile.safeParse(file).success).toBe(true);
  expect(JSON.stringify(LibraryFile.safeParse({ ...file, ...change }).error?.issues)).toContain(message);
  expect(() => parseLibraryEntry('a', 'No frontmatter.')).toThrow();
});
