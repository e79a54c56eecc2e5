/*
 * Writes a catalogue of templates, one folder for each sample. `filesOf` turns a sample into a map
 * from relative path to content, and `writeSampleTemplates` puts that map on disk. Covers are not
 * stored as images: `drawCover` paints the pixels and `chunk` packs them into a PNG, so a cover is
 * described by two colours.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';

type Files = Readonly<Record<string, string>>;

/**
 * A template in short form. `filesOf` supplies what is left out: version `1.0.0`, no connectors,
 * no cover, and a README made from the summary and the agent's work.
 */
interface Sample {
  name: string;
  version?: string;
  summary: string;
  category: string;
  icon: string;
  /** Connectors that its agent may read. */
  needs?: readonly string[];
  /** The ground and the ink of its cover. */
  cover?: readonly [ground: string, ink: string];
  /**
   * `schedule` is a cron line, so `0 8 * * 1` means Mondays at eight; without it the agent page
   * has no routine. `does` is used twice, as the body of the agent page and in the default README.
   */
  agent: { name: string; role: string; schedule?: string; does: string };
  /**
   * Keys are paths below `Data`, which `filesOf` puts in front.
   */
  pages: Files;
  /**
   * Extras that reach further than the fields above: `manifest` may overwrite keys of the built
   * manifest, `files` takes paths from the root of the template, not from `Data`, and `readme`
   * replaces the default text but not its heading.
   */
  more?: { manifest: object; files: Files; readme: string };
}

/**
 * Stored as `Data/Price board.html`, while `artifact` in the manifest names it without `Data/`; a
 * new name has to go into both.
 */
const PRICE_BOARD = `<!doctype html>
<title>Price board</title>
<h1>What your parts cost</h1>
<p>The Buyer writes the prices here as it finds them.</p>
`;

/**
 * Names must stay distinct after lower-casing, because the folder is derived from them. Where a
 * task file names its agent, as `Buyer` does, the word has to equal the agent's name.
 */
const SAMPLES: readonly Sample[] = [
  {
    name: 'Supplier watch',
    version: '1.0.2',
    summary: 'Checks every Monday what your parts cost now.',
    category: 'operations-and-finance',
    icon: 'chart-line',
    needs: ['gmail'],
    cover: ['#f4ebe3', '#a97c50'],
    agent: {
      name: 'Buyer',
      role: 'Watches prices',
      schedule: '0 8 * * 1',
      does: 'Read the shops named in {{destination}}Parts.md and write each price into {{destination}}Prices.md.',
    },
    pages: {
      'Parts.md': '# Parts\n{{parts}}\n',
      'Prices.md': '# Prices\n\n| Part | Shop | Price | Read on |\n| --- | --- | ---: | --- |\n',
      'How to read them.md': '# How to read them\nA price in bold has risen since last Monday.\n',
    },
    more: {
      manifest: {
        artifact: 'Price board.html',
        asks: [
          {
            key: 'parts',
            label: 'Which parts do you buy?',
            help: 'One in each line, with the shop you buy it from.',
            kind: 'list',
            default: ['Oak blanks', 'Linen shades'],
          },
        ],
      },
      files: {
        'Data/Price board.html': PRICE_BOARD,
        'Team/Tasks/Compare three offers.md':
          '---\nagent: Buyer\nschedule: 0 9 1 * *\n---\nFind two more shops for each part and compare.\n',
        'Team/Tasks/Ask for a new offer.md': '---\nagent: Buyer\n---\nWrite to the supplier whose price rose most.\n',
      },
      readme: `Know what your parts cost before you order them.

Prices move while nobody looks. Supplier watch reads the pages of the shops you buy from, writes down what each part costs, and tells you on Monday morning what has changed.

## How it works

1. **You name your parts.** The install asks which parts you buy and from whom. The list is a page, so you can change it at any time.
2. **Buyer reads the shops every Monday.** Each price goes into a table with its date and its source.
3. **You get a letter to send.** When a price rises by more than you allow, a draft to the supplier waits in Gmail.
`,
    },
  },
  {
    name: 'Fair season',
    version: '1.2.0',
    summary: 'Dates, stand plans and packing lists for every fair you visit.',
    category: 'marketing',
    icon: 'tent-tree',
    needs: ['gmail', 'google-calendar'],
    cover: ['#e3f0f0', '#3f8f95'],
    agent: { name: 'Fair planner', role: 'Keeps the dates', does: 'Keep {{destination}}Fairs.md in order of time.' },
    pages: { 'Fairs.md': '# Fairs\n', 'Packing list.md': '# Packing list\n- [ ] Lamps\n- [ ] Table cloth\n' },
  },
  {
    name: 'Reader letters',
    summary: 'Sorts what customers write and drafts an answer to each.',
    category: 'sales',
    icon: 'mail',
    needs: ['gmail'],
    cover: ['#f4e7ec', '#a85a72'],
    agent: { name: 'Correspondent', role: 'Answers letters', does: 'Draft an answer to each letter that waits.' },
    pages: { 'Our voice.md': '# Our voice\nWe write as we speak.\n' },
  },
  {
    name: 'Meeting notes',
    summary: 'Turns notes into tasks and reminds whoever took them.',
    category: 'leadership',
    icon: 'list-checks',
    needs: ['google-calendar'],
    cover: ['#e6edf6', '#5a7fb5'],
    agent: { name: 'Minute taker', role: 'Follows up', does: 'Turn each promise in the notes into a task.' },
    pages: { 'How we meet.md': '# How we meet\nOne page for each meeting, named by its date.\n' },
  },
  {
    name: 'Press week',
    summary: 'Collects what is written about you and drafts the answers.',
    category: 'marketing',
    icon: 'newspaper',
    needs: ['slack', 'gmail'],
    cover: ['#f5e8e5', '#b5726a'],
    agent: { name: 'Press reader', role: 'Reads the papers', does: 'List what was written about us this week.' },
    pages: { 'Clippings.md': '# Clippings\n' },
  },
  {
    name: 'Small warehouse',
    summary: 'Counts what is on the shelves and says what to order.',
    category: 'operations-and-finance',
    icon: 'package',
    needs: ['airtable'],
    cover: ['#e5f0e8', '#5f9a70'],
    agent: { name: 'Storekeeper', role: 'Counts the shelves', does: 'Compare the stock with what we sell.' },
    pages: { 'Shelves.md': '# Shelves\n' },
  },
  {
    name: 'A tidy desk',
    summary: 'Five pages that show how pages, agents and tasks fit together.',
    category: 'first-week',
    icon: 'feather',
    agent: { name: 'Guide', role: 'Shows you around', does: 'Answer questions about this workspace.' },
    pages: { 'Pages.md': '# Pages\n', 'Agents.md': '# Agents\n', 'Tasks.md': '# Tasks\n', 'Links.md': '# Links\n' },
  },
  {
    name: 'Weekly notes',
    summary: 'One page a week, begun for you on Monday morning.',
    category: 'first-week',
    icon: 'calendar-check',
    agent: { name: 'Diarist', role: 'Begins each week', schedule: '0 7 * * 1', does: 'Begin the page of this week.' },
    pages: { 'Weeks.md': '# Weeks\n' },
  },
  {
    name: 'Offers and orders',
    summary: 'From the first question to the paid bill, one page for each customer.',
    category: 'sales',
    icon: 'list-checks',
    needs: ['gmail'],
    agent: { name: 'Clerk', role: 'Keeps the orders', does: 'Keep the page of each customer up to date.' },
    pages: { 'Customers.md': '# Customers\n' },
  },
  {
    name: 'Shop texts',
    summary: 'Product texts in one voice, checked before they go out.',
    category: 'marketing',
    icon: 'tag',
    agent: { name: 'Copy editor', role: 'Checks texts', does: 'Check each product text against our voice.' },
    pages: { 'Texts.md': '# Texts\n' },
  },
];

/** A catalogue of templates as folders, the one that the design shows. */
export function writeSampleTemplates(folder: string): void {
  for (const sample of SAMPLES) {
    // `Supplier watch` becomes `supplier-watch`. Spaces are the one thing replaced, so a slash or
    // other punctuation in a name would end up in the path.
    const id = sample.name.toLowerCase().replaceAll(' ', '-');
    for (const [path, content] of Object.entries(filesOf(sample, id))) {
      const file = join(folder, id, path);
      mkdirSync(dirname(file), { recursive: true });
      // Takes text and bytes alike, so the cover needs no branch of its own.
      writeFileSync(file, content);
    }
  }
}

function filesOf(sample: Sample, id: string): Record<string, string | Uint8Array> {
  const { name, version = '1.0.0', summary, category, icon, needs = [], cover, agent, pages, more } = sample;
  // Spreading an undefined `cover` adds nothing, so the key is absent rather than null. The extras
  // come last and win. `{{destination}}` stays in the message as a placeholder.
  const manifest = {
    formatVersion: 1,
    id,
    name,
    version,
    summary,
    category,
    icon,
    needs,
    destination: 'folder',
    schedules: 'shown',
    firstRun: { agent: agent.name, message: 'Read {{destination}}Start here.md and begin.' },
    ...(cover && { cover: 'cover.png' }),
    author: 'Corvelane',
    ...more?.manifest,
  };
  // Optional parts are spread from an empty array when they are missing, which leaves no blank
  // line in the YAML. For `needs: ['gmail']` the last entry is `connectors:` followed by an
  // indented `gmail: read`.
  const frontmatter = [
    `role: ${agent.role}`,
    ...(agent.schedule ? [`routine:\n  schedule: ${agent.schedule}`] : []),
    ...(needs.length > 0 ? [`connectors:\n${needs.map((connector) => `  ${connector}: read`).join('\n')}`] : []),
  ];
  const readme = more?.readme ?? `${summary}\n\n## How it works\n\n1. **${agent.name} begins.** ${agent.does}\n`;
  // The README is read before anything is installed, so its placeholder is cut out: `Keep
  // {{destination}}Fairs.md` reads `Keep Fairs.md`. The agent page keeps it. Because `more.files`
  // is spread after the built files, an equal path there replaces the built one.
  return {
    'template.json': JSON.stringify(manifest, null, 2),
    'README.md': `# ${name}\n\n${readme.replaceAll('{{destination}}', '')}`,
    'Data/Start here.md': `# ${name}\n${summary}\n`,
    ...Object.fromEntries(Object.entries(pages).map(([path, text]) => [`Data/${path}`, text])),
    [`Team/Agents/${agent.name}.md`]: `---\n${frontmatter.join('\n')}\n---\n${agent.does}\n`,
    ...more?.files,
    ...(cover && { 'cover.png': drawCover(...cover) }),
  };
}

/** A sheet with a few lines on it. */
function drawCover(ground: string, ink: string): Uint8Array {
  const [width, height] = [640, 360];
  // Each row begins with a byte that says how it is packed.
  const rows = Array.from({ length: height }, (_, y) => {
    // One filter byte and three bytes for each pixel, 1 + 640 × 3 = 1921. `alloc` fills with
    // zeros, and a filter byte of 0 tells PNG that the row is stored unfiltered.
    const row = Buffer.alloc(1 + width * 3);
    // Paints the pixels from `from` up to but not including `to`. `slice(1)` drops the `#`, and
    // `fill` repeats the three colour bytes; a short form such as `#fff` would not give whole
    // pixels. The sheet from 145 to 495 covers bytes 436 to 1485, the added 1 stepping over the
    // filter byte.
    const draw = (from: number, to: number, colour: string) =>
      row.fill(colour.slice(1), 1 + from * 3, 1 + to * 3, 'hex');
    // Later calls paint over earlier ones, so the order has to be ground, sheet, line.
    draw(0, width, ground);
    if (y > 60) draw(145, 495, '#ffffff');
    // Numbers the bands of 40 rows: rows 80 to 119 are band 2, rows 120 to 159 band 3.
    const line = Math.floor(y / 40);
    // Draws in the first ten rows of a band, from row 81 on. Band 2 ends at 310 and looks like a
    // short heading; the bands after it end at 455, 410 and 365 in turn, as `line % 3` runs
    // through 0, 1 and 2.
    if (y > 80 && y % 40 < 10) draw(185, line === 2 ? 310 : 455 - (line % 3) * 45, ink);
    return row;
  });
  // The PNG header: width and height as big-endian numbers, then bit depth 8 and colour type 2,
  // which is RGB without alpha and fits the three bytes per pixel above. The last three bytes stay
  // 0 for the standard compression and filter methods and no interlacing.
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2], 8);
  const signature = Buffer.from('89504e470d0a1a0a', 'hex');
  // `deflateSync` adds the zlib wrapper that an IDAT chunk requires; raw deflate data would not be
  // readable there.
  const pixels = deflateSync(Buffer.concat(rows));
  // PNG fixes this order: signature, header first, pixels, and an empty IEND to close.
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND')]);
}

/**
 * Builds length, type, data and checksum. The length counts the data alone, whereas the CRC covers
 * type and data, which is why those two are joined first. The header chunk is thus 4 + 4 + 13 + 4
 * = 25 bytes, and IEND, with no data, has 12.
 */
function chunk(type: string, data: Uint8Array = Buffer.alloc(0)): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  checksum.writeUInt32BE(crc32(content));
  return Buffer.concat([length, content, checksum]);
}
