/*
 * Writes empty, broken and partial pointer files and expects the usual size wherever they give
 * none.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { firstPlace, USUAL_SIZE } from './first-place.ts';

// The last row keeps its x of 5 and width of 900, and takes just the height of 840 from the usual
// size.
test.each([
  ['null', USUAL_SIZE],
  ['[]', USUAL_SIZE],
  ['{"window":', USUAL_SIZE],
  ['{"window":{"x":5,"width":900}}', { x: 5, width: 900, height: USUAL_SIZE.height }],
])('with %s in the file the window begins at %o', (text, place) => {
  const folder = mkdtempSync(join(tmpdir(), 'place-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'app.json'), text);
  expect(firstPlace(folder)).toMatchObject(place);
});
