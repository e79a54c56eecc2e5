import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { BUILT_IN_THEMES } from './built-in-themes.ts';

const GROUNDS = ['background', 'card', 'popover', 'cvl-app-bg', 'sidebar', 'secondary'];
const PAGE = ['background', 'card', 'cvl-app-bg'];
/** Each text with what it stands on. */
const TEXTS: Readonly<Record<string, readonly string[]>> = {
  foreground: [...GROUNDS, 'muted', 'accent'],
  'muted-foreground': GROUNDS,
  primary: PAGE, // links
  destructive: PAGE,
  'primary-foreground': ['primary'],
  'secondary-foreground': ['secondary'],
};

test.each(BUILT_IN_THEMES)('$label can be read: 4.5 : 1 for every text on every ground', ({ type, vars }) => {
  const colours = { ...paletteOf(type), ...vars };
  const luminance = (name: string): number => luminanceOf(colours[`--${name}`]!);
  const tooPale = Object.entries(TEXTS).flatMap(([text, grounds]) =>
    grounds
      .map((ground) => ({ text, ground, contrast: contrast(luminance(text), luminance(ground)) }))
      .filter((pair) => !(pair.contrast >= 4.5)),
  );
  expect(tooPale).toEqual([]);
});

/** The stylesheet's own colours, which a theme changes. */
function paletteOf(type: 'light' | 'dark'): Record<string, string> {
  const css = readFileSync(new URL('../../styles/tokens.css', import.meta.url), 'utf8');
  const [, rules = ''] = css.split(`:root[data-theme='${type}'] {`);
  return Object.fromEntries(
    Array.from(rules.split('}')[0]!.matchAll(/(--[\w-]+): ([^;]+);/g), ([, name, value]) => [name, value]),
  );
}

function contrast(a: number, b: number): number {
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05);
}

function luminanceOf(colour: string): number {
  const [red, green, blue] = colour.startsWith('#') ? ofHex(colour) : ofOklch(colour);
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function ofHex(colour: string): number[] {
  return [1, 3, 5].map((place) => {
    const value = parseInt(colour.slice(place, place + 2), 16) / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
}

function ofOklch(colour: string): number[] {
  const [light, chroma, hue] = Array.from(colour.matchAll(/[\d.]+/g), Number) as [number, number, number];
  const [a, b] = [chroma * Math.cos((hue * Math.PI) / 180), chroma * Math.sin((hue * Math.PI) / 180)];
  const l = (light + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (light - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (light - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ].map((value) => Math.min(1, Math.max(0, value)));
}
