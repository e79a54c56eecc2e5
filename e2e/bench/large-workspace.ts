import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const WORDS = 'lamp dusk shop evening linen oak price story letter sample fair stand plug order printer press'.split(
  ' ',
);
export const PAGES = 10_000;

/** Ten thousand pages of 2 KB on average in a hundred folders, each with links to others. */
export function writeLargeWorkspace(root: string): void {
  let seed = 1;
  const random = (below: number): number => (seed = (seed * 48_271) % 2_147_483_647) % below;
  const word = (): string => (random(10) === 0 ? `term${random(20_000)}` : WORDS[random(WORDS.length)]!);
  for (let folder = 0; folder < 100; folder++) mkdirSync(join(root, `Data/Folder ${folder}`), { recursive: true });
  for (let page = 0; page < PAGES; page++) {
    const words = Array.from({ length: 60 + random(560) }, (_, at) =>
      at % 60 === 59 ? `[[Page ${random(PAGES)}]]\n` : word(),
    );
    writeFileSync(join(root, `Data/Folder ${page % 100}/Page ${page}.md`), `# Page ${page}\n${words.join(' ')}\n`);
  }
}

export function filesBelow(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? filesBelow(join(folder, entry.name)) : join(folder, entry.name),
  );
}
