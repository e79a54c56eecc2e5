// Writes what the window knows of the whole Lucide set: the drawings, which it fetches when an icon outside the
// application's own is first needed, and the names alone, which it has at hand.
import { mkdirSync, writeFileSync } from 'node:fs';
import * as lucide from '@ng-icons/lucide';

const target = new URL('../src/renderer/generated/', import.meta.url);
mkdirSync(new URL('lucide/', target), { recursive: true });
writeFileSync(new URL('lucide/catalog.json', target), JSON.stringify(lucide));
writeFileSync(new URL('lucide-names.ts', target), `export const LUCIDE_NAMES = '${Object.keys(lucide).join(' ')}';\n`);
