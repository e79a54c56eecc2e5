// Notes as people write them: in nested folders, with properties, headings, lists, tables, code and many links, some
// pages of one name in several folders, and names in more scripts than one.
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Page numbers run from 0 to 9999, and a page's folder, title and path follow from its number
 * alone, so a link can name a page that is not written yet.
 */
export const PAGES = 10_000;
const FOLDERS = 200;
/**
 * The ranks that word() draws stay below this.
 */
const VOCABULARY = 20_000;

const SYLLABLES = {
  latin: 'ka lo mi ne ru sta pen tri vo da fel gor hin ju bel qua sor tem und wil ing er ton ly es an'.split(' '),
  hangul: '가 나 다 라 마 바 사 아 자 차 카 타 파 하 은 는 이 도 서 글'.split(' '),
  greek: 'κα λο μι νε ρου στα πεν τρι βο δα φελ γορ'.split(' '),
  arabic: 'كا لو مي ني رو ست بن تر فو دا'.split(' '),
  thai: 'กา โล มิ เน รู สตา เพน ไตร'.split(' '),
};

/** The same numbers in every run. */
let seed = 1;
/**
 * Gives a whole number from 0 to below - 1. Every call moves the one shared seed on, so a call
 * added, removed or moved changes all the text that follows. The product stays below 2 ** 53 and
 * is therefore exact. From seed 1 the next seed is 48271, and random(10) gives 1.
 */
const random = (below: number): number => (seed = (seed * 48_271) % 2_147_483_647) % below;
const pick = <T>(list: readonly T[]): T => list[random(list.length)]!;
const many = <T>(count: number, make: (at: number) => T): T[] => Array.from({ length: count }, (_, at) => make(at));
const capital = (text: string): string => text.slice(0, 1).toUpperCase() + text.slice(1);

/** The word of a rank: few are frequent, most are rare. */
export function wordAt(rank: number, syllables: readonly string[] = SYLLABLES.latin): string {
  let word = '';
  // Writes rank + 1 in base syllables.length, the lowest digit first. With the 26 Latin syllables,
  // rank 27 gives 28, which is digit 2 and then digit 1: "milo". The added one keeps rank 0 from
  // being an empty word.
  for (let rest = rank + 1; rest > 0; rest = Math.floor(rest / syllables.length)) {
    word += syllables[rest % syllables.length]!;
  }
  return word;
}
/**
 * The exponent is drawn evenly, not the rank, so low ranks come up far more often: an exponent of
 * 0.5 gives rank 140, and about half of all words lie at or below it.
 */
const word = (): string => wordAt(Math.floor(VOCABULARY ** (random(1_000_000) / 1_000_000)) - 1);

export const folderOf = (page: number): string => {
  // Page 230 lies in folder 30, whose parent takes the word of rank 10: "Gor/Stalo 30". Each
  // parent holds ten folders.
  const folder = page % FOLDERS;
  return `${capital(wordAt(folder % 20))}/${capital(wordAt(folder))} ${folder}`;
};

/** Each folder has an "Overview"; every tenth page has a name in another script. */
export function titleOf(page: number): string {
  // Pages 600 to 799, one for each of the 200 folders, so a link to "Overview" by name alone fits
  // many pages.
  if (Math.floor(page / FOLDERS) === 3) return 'Overview';
  const { latin, ...others } = SYLLABLES;
  // Page 3 is in Hangul, page 13 in Greek, page 23 in Arabic, page 33 in Thai, and page 43 in
  // Hangul again.
  const script = page % 10 === 3 ? Object.values(others)[Math.floor(page / 10) % 4]! : latin;
  return `${capital(wordAt(page * 7, script))} ${wordAt(page % 90, script)} ${page}`;
}
export const pathOf = (page: number): string => `${folderOf(page)}/${titleOf(page)}.md`;

function link(from: number): string {
  // People link to what they know well: a few pages again and again.
  const to = random(3) === 0 ? random(PAGES) : Math.floor(PAGES ** (random(1_000_000) / 1_000_000)) - 1;
  // All forms are built before one is picked, so a link takes the same number of random draws
  // whichever form wins. The plain form stands twice to come up twice as often. The relative form
  // climbs two levels, which is right because every page lies exactly two folders deep.
  const forms = [
    `[[${titleOf(to)}]]`,
    `[[${titleOf(to)}]]`,
    `[[${titleOf(to)}|${word()} ${word()}]]`,
    `[[${titleOf(to)}#${capital(word())}]]`,
    `[[${folderOf(to)}/${titleOf(to)}]]`,
    `[${word()}](${encodeURI(`../../${pathOf(to)}`)})`,
    `[${word()}](https://example.com/${word()}?q=${from})`,
  ];
  return pick(forms);
}

const sentence = (page: number): string =>
  `${capital(many(5 + random(14), () => (random(24) === 0 ? link(page) : random(30) === 0 ? `**${word()}**` : word())).join(' '))}.`;
const paragraph = (page: number): string => many(1 + random(4), () => sentence(page)).join(' ');

/**
 * The paragraph stands three times among eight entries to be picked that much more often. In the
 * table, the bar of a link with an alias is escaped, or it would end the cell.
 */
const BLOCKS: readonly ((page: number) => string)[] = [
  paragraph,
  paragraph,
  paragraph,
  (page) => many(2 + random(6), () => `- ${sentence(page)}`).join('\n'),
  (page) => many(1 + random(5), () => `- [${pick([' ', 'x'])}] ${sentence(page)}`).join('\n'),
  (page) =>
    `| ${word()} | ${word()} |\n| --- | --- |\n${many(3, () => `| ${word()} | ${link(page).replace('|', '\\|')} |`).join('\n')}`,
  () => `\`\`\`ts\n${many(3, () => `const ${word()} = ${word()}(${random(99)});`).join('\n')}\n\`\`\``,
  (page) => `> ${sentence(page)}`,
];

function textOf(page: number): string {
  const tags = many(random(4), () => wordAt(random(60)));
  const properties = [
    `title: ${titleOf(page)}`,
    `created: 2025-0${1 + random(9)}-1${random(9)}`,
    ...(tags.length > 0 ? [`tags: [${tags.join(', ')}]`] : []),
    ...(random(3) === 0 ? [`aliases:\n  - ${capital(word())} ${word()}`] : []),
    ...(random(4) === 0 ? [`status: ${pick(['draft', 'done', 'waiting'])}`, `related: "${link(page)}"`] : []),
  ];
  // A quarter of the pages have no properties. They are drawn all the same, and only left out
  // here.
  const frontmatter = random(4) === 0 ? '' : `---\n${properties.join('\n')}\n---\n\n`;
  const sections = many(1 + random(5), () =>
    [`## ${capital(word())} ${word()}`, ...many(1 + random(4), () => pick(BLOCKS)(page))].join('\n\n'),
  );
  return `${frontmatter}# ${titleOf(page)}\n\n${paragraph(page)}\n\n${sections.join('\n\n')}\n`;
}

/** Ten thousand pages below a workspace's "Data". */
export function writeLargeWorkspace(root: string): void {
  // Starts the numbers afresh, so a second workspace written by the same process has the same
  // texts as the first.
  seed = 1;
  for (let page = 0; page < PAGES; page++) {
    const file = join(root, 'Data', pathOf(page));
    // The first 200 pages fall into 200 different folders, so after them every folder exists.
    if (page < FOLDERS) mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, textOf(page));
  }
}

export function filesBelow(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? filesBelow(join(folder, entry.name)) : join(folder, entry.name),
  );
}
