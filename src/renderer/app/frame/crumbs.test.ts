import type { FileKind } from '../../ui/format/files.ts';
import { expect, test } from 'vitest';
import { crumbsOf } from './crumbs.ts';

test.each<[string | null, FileKind | undefined, string]>([
  [null, undefined, 'Acme'],
  ['notes/2024/plan.md', undefined, 'Acme (home) › notes (notes) › 2024 (notes/2024) › plan'],
  ['site/Index.HTM', 'html', 'Acme (home) › site (site) › Index'],
  ['board.excalidraw', 'canvas', 'Acme (home) › board'],
  ['costs.xlsx', 'spreadsheet', 'Acme (home) › costs.xlsx'],
])('%s is reached by %s', (path, kind, expected) => {
  const written = crumbsOf('Acme', path, kind).map(({ label, target }) => (target ? `${label} (${target})` : label));
  expect(written.join(' › ')).toBe(expected);
});
