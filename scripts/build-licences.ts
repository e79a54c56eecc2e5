// Writes the table of open-source components that the application ships, as the settings show it: from the lock file,
// so that nobody has to keep it.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';

interface Locked {
  version?: string;
  license?: string;
  link?: boolean;
  dev?: boolean;
  optional?: boolean;
  devOptional?: boolean;
}
type Row = [name: string, version: string, licence: string];

const root = new URL('../', import.meta.url);
const { packages } = JSON.parse(readFileSync(new URL('package-lock.json', root), 'utf8')) as {
  packages: Record<string, Locked>;
};

const software = new Map<string, Row>();
const typefaces: Row[] = [];
for (const [path, entry] of Object.entries(packages)) {
  const name = path.split('node_modules/').at(-1)!;
  const isShipped =
    path.includes('node_modules/') && !entry.link && !entry.dev && !entry.devOptional && !entry.optional;
  if (!isShipped) continue;
  const licence = entry.license ?? 'See its package';
  if (name.startsWith('@fontsource')) typefaces.push(typeface(path, licence));
  else software.set(`${name}@${entry.version}`, [name, entry.version ?? '', licence]);
}
const rows = [...software.values()].toSorted(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0));

const target = new URL('src/renderer/generated/', root);
mkdirSync(target, { recursive: true });
writeFileSync(
  new URL('licences.ts', target),
  `/** Name, version and licence of each. */\nexport const LICENCES: readonly (readonly [string, string, string])[] = ${JSON.stringify([...rows, ...typefaces])};\n`,
);

function typeface(path: string, licence: string): Row {
  const about = JSON.parse(readFileSync(new URL(`${path}/metadata.json`, root), 'utf8')) as {
    family: string;
    weights: number[];
  };
  const weights = path.includes('fontsource-variable') ? 'variable' : about.weights.join('/');
  return [`${about.family} (font)`, weights, licence];
}
