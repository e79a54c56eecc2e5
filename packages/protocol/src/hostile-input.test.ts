/*
 * Hands texts with half a million spaces, and a name that plain objects inherit, to the code that
 * reads headings, links, paths, schedules, skill keys and artifact HTML. Each row pairs a call
 * with its exact answer, so a quick but wrong result fails as well.
 */
import { expect, test } from 'vitest';
import { declaredDomainsOf } from './model/network/domains.ts';
import { FilePath } from './model/paths/path-records.ts';
import { isFiveFieldCron } from './model/work/schedules.ts';
import { isValidCron } from './util/cron.ts';
import { resolveWikiLink, slugify } from './util/links.ts';
import { isSkillKey } from './util/skill-keys.ts';

/**
 * One linear pass takes 500,000 steps; work that grows with the square takes about
 * 250,000,000,000.
 */
const BLANKS = ' '.repeat(500_000);

// Work that grows with the square of the length would take minutes, and so run into the test's limit.
test.each<[string, () => unknown, unknown]>([
  ['a heading', () => slugify(`a${BLANKS}b`), 'a-b'],
  ['a link', () => resolveWikiLink(`a${BLANKS}b`, ['a b.md']), 'a b.md'],
  ['a link named like a built-in key', () => resolveWikiLink('constructor', ['a.md']), undefined],
  ['a link to a page of that name', () => resolveWikiLink('constructor', ['constructor.md']), 'constructor.md'],
  ['a path that climbs', () => FilePath.safeParse(`team:${BLANKS}/../../x`).success, false],
  ['a schedule', () => isFiveFieldCron(`0${BLANKS}9`), false],
  ['a schedule of five fields', () => isValidCron(`0${BLANKS}9 * * x`), false],
  ['the key of a skill', () => isSkillKey(`a${BLANKS}b`), false],
  ['an artifact', () => declaredDomainsOf(`<meta${BLANKS}name="cvl-domains"${BLANKS}>`), []],
])('%s is answered at once', { timeout: 5000 }, (_, ask, answer) => {
  // The call is made here and not in the table, so its time counts towards this test's limit.
  expect(ask()).toEqual(answer);
});
