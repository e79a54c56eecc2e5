// Writes the logos that the catalogue of connectors names: those with colours of their own as drawings for the window's
// code, the others as images beside it.
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { CONNECTOR_CATALOG } from '../src/renderer/parts/connectors/catalog/connector-catalog.ts';

interface Drawing {
  body: string;
  width?: number;
  height?: number;
}
const read = (file: string): string => readFileSync(new URL(import.meta.resolve(file)), 'utf8');
const logos = JSON.parse(read('@iconify-json/logos/icons.json')) as Required<Omit<Drawing, 'body'>> & {
  icons: Record<string, Drawing>;
};

/** Where the mark that an image shows has another name. */
const MARK_NAMES: Readonly<Record<string, string>> = {
  bigquery: 'googlebigquery',
  'google-docs': 'googledocs',
  'google-sheets': 'googlesheets',
  'icloud-drive': 'icloud',
};

const target = new URL('../src/renderer/generated/', import.meta.url);
const images = new URL('connectors/', target);
rmSync(images, { recursive: true, force: true });
mkdirSync(images, { recursive: true });

const drawings: Record<string, { viewBox: string; body: string }> = {};
for (const { logo } of CONNECTOR_CATALOG) {
  if (logo.iconify) drawings[logo.iconify] = drawing(logo.iconify);
  if (logo.asset) writeFileSync(new URL(basename(logo.asset), images), image(basename(logo.asset, '.svg'), logo.hex));
}
writeFileSync(
  new URL('brand-logos.ts', target),
  `export const BRAND_LOGOS: Readonly<Record<string, { viewBox: string; body: string }>> = ${JSON.stringify(drawings)};\n`,
);

function drawing(name: string): { viewBox: string; body: string } {
  const found = logos.icons[name];
  if (!found) throw new Error(`There is no logo "${name}".`);
  return { viewBox: `0 0 ${found.width ?? logos.width} ${found.height ?? logos.height}`, body: found.body };
}

/** In the colours of the brand, or else in its one colour. */
function image(name: string, hex = '000000'): string {
  if (!logos.icons[`${name}-icon`])
    return read(`simple-icons/icons/${MARK_NAMES[name] ?? name}.svg`).replace('<svg', `<svg fill="#${hex}"`);
  const { viewBox, body } = drawing(`${name}-icon`);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}">${body}</svg>\n`;
}
