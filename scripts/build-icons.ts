// Writes what the window knows of the whole Lucide set: the drawings, which it fetches when an icon outside the
// application's own is first needed, and the names alone, which it has at hand. And the marks of those who make models.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import * as lucide from '@ng-icons/lucide';

const target = new URL('../src/renderer/generated/', import.meta.url);
mkdirSync(new URL('lucide/', target), { recursive: true });
writeFileSync(new URL('lucide/catalog.json', target), JSON.stringify(lucide));
writeFileSync(new URL('lucide-names.ts', target), `export const LUCIDE_NAMES = '${Object.keys(lucide).join(' ')}';\n`);

/** By the id of the vendor, or of the vendor's own agent program. */
const marks = {
  anthropic: 'anthropic',
  openai: 'openai',
  google: 'google',
  mistral: 'mistral',
  'claude-agent': 'claude',
  codex: 'codex',
  'grok-build': 'grok',
};
const drawn = Object.entries(marks).map(([id, file]) => {
  const svg = readFileSync(new URL(import.meta.resolve(`@lobehub/icons-static-svg/icons/${file}.svg`)), 'utf8');
  return [id, svg.replace(/<title>.*<\/title>| (?:height|width|style)="[^"]*"/g, '')];
});
const table = JSON.stringify(Object.fromEntries(drawn));
writeFileSync(
  new URL('model-marks.ts', target),
  `export const MODEL_MARKS: Readonly<Record<string, string>> = ${table};\n`,
);
