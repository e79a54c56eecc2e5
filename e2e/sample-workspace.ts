/*
 * Writes a complete small workspace to disk: the settings under `.corvelane` and the pages under
 * `Data`. The contents are constants, and a caller can change the `ui` part of the settings alone.
 * Folders are not listed anywhere; they arise from the paths in `FILES` as `write` makes the
 * parents of each file.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { STAND_LAYOUT } from './sample-canvas.ts';

const LAUNCH_PLAN = `# Launch plan
Dusk, our bedside lamp, goes on sale on **14 April**. We start small: ==500 lamps, one shop, one story==. The wording lives in [[Press kit]]; the shop opens with \`shop.live\`.

## This week
- [x] Agree on the price with Jonas
- [x] Photograph the lamp in a real bedroom
- [ ] Send samples to the six reviewers
- [ ] Order one lamp from start to finish

> [!warning] Europe first
> British plugs arrive on 4 May; that shop waits.

## Where people meet Dusk
Reviewers first, then everyone else. At the design fair we take a full stand on 21 April.

| Channel | Who | When | Cost |
| --- | --- | --- | ---: |
| Six reviewers | Priya | 7 April | €540 |
| Newsletter | Mara | 14 April | €0 |
| Design fair | Jonas | 21 April | €1,850 |

## The story in one minute
### For the press
### For friends

## Opening morning
### Who does what
### If the shop is slow

## After the first week
### Returns and repairs
### What we measure
`;

/**
 * Paths are relative to `Data`. The link `[[Press kit]]` in the launch plan and the favourites in
 * `SETTINGS` refer to files by these names, so a rename has to reach them as well.
 */
const FILES: Readonly<Record<string, string>> = {
  'Launch/Reviewers/First letters.md': '# First letters\nDear Priya, the lamp is on its way.\n',
  'Launch/Reviewers/Shortlist.md': '# Shortlist\n1. Ada\n2. Imre\n3. Noor\n',
  'Launch/Launch plan.md': LAUNCH_PLAN,
  'Launch/Press kit.md': '# Press kit\nDusk dims with the evening.\n',
  'Launch/Shop page.md': '# Shop page\nOne lamp. One price.\n',
  'Launch/Stand layout.excalidraw': STAND_LAYOUT,
  'Notes/Monday.md': '# Monday\nCall the printer.\n',
  'Product/Lamp.md': '# Lamp\nOak, linen, 4 watts.\n',
  'Suppliers/Linen.md': '# Linen\nTwelve days from order to door.\n',
  'Budget.csv': 'Item,Cost\nLamps,18500\nStand,1850\n',
  'Roadmap.md': '# Roadmap\nSpring: Dusk. Autumn: Dawn.\n',
  'Weekly notes.md': '# Weekly notes\nThe samples arrived.\n',
};

const SETTINGS = {
  schemaVersion: 2,
  profile: { name: 'Mara Lind' },
  ui: { favorites: ['Roadmap.md', 'Weekly notes.md'], rightPanelWidth: 420, sidebarFolderLines: true },
};

/** A small company's workspace, the one that the design shows. */
export function writeSampleWorkspace(folder: string, ui: Readonly<Record<string, unknown>> = {}): void {
  // Merges `ui` one level deep: `{ rightPanelWidth: 300 }` leaves the favourites alone, while a
  // given `favorites` list replaces the whole list. `SETTINGS` itself is not changed, so one call
  // does not affect the next.
  const settings = { ...SETTINGS, ui: { ...SETTINGS.ui, ...ui } };
  write(join(folder, '.corvelane/settings.json'), JSON.stringify(settings));
  for (const [path, text] of Object.entries(FILES)) write(join(folder, 'Data', path), text);
}

/**
 * Creates missing parents and overwrites an existing file, so writing the sample again restores
 * these files but leaves others in the folder untouched.
 */
function write(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}
