/*
 * Calls the canvas tools directly in one workplace that all the tests share, so a canvas made by
 * one test is still there for the next. The edits run as a trusted agent, so they land at once and
 * can be read back. The tests cover paging, batches that fail, paths that are refused and the
 * schema that providers are given.
 */
import { emptyCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { asSchema } from 'ai';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../../runtime/test/workplace.ts';
import { contextWith } from '../test/context-with.ts';
import { toolsAt } from '../test/tools-at.ts';
import { canvasChanges } from './index.ts';

let place: Workplace;
beforeAll(async () => void (place = await openWorkplace()));
afterAll(() => place.close());

const path = 'Map.excalidraw';
const trusted = { persona: { trusted: true } };
/**
 * `more` is spread last, so it can replace the defaults, as the label does with its type.
 */
const add = (id: string, more: object = {}) => ({
  op: 'add',
  element: { id, type: 'rectangle', x: 0, y: 0, width: 1, height: 1, ...more },
});

test('a large canvas is read in pages, without what was deleted', async () => {
  const { use } = toolsAt(place, trusted);
  expect(await use('read_canvas', { path })).toBe('There is no canvas at Map.excalidraw.');
  const label = { type: 'text', text: 'Here', fontSize: 20, fontFamily: 5 };
  // The label and r0 to r300 make 302 elements, and deleting r0 leaves 301, one more than a page
  // holds.
  const ops = [
    add('label', label),
    ...Array.from({ length: 301 }, (_, at) => add(`r${at}`)),
    { op: 'delete', id: 'r0' },
  ];
  await use('edit_canvas', { path, ops });
  const first = (await use('read_canvas', { path })) as { elements: object[]; page: string };
  expect(first.page).toBe('Elements 1-300 of 301. Continue with start_element=301.');
  expect(first.elements.slice(0, 2)).toMatchObject([{ id: 'label', ...label }, { id: 'r1' }]);
  // The label is element 1 and r1 is element 2, so element 301 is r300.
  const last = await use('read_canvas', { path, start_element: 301 });
  expect(last).toMatchObject({ elements: [{ id: 'r300' }], page: 'Elements 301-301 of 301.' });
  // Starting past the end gives a sentence and not an empty page.
  expect(await use('read_canvas', { path, start_element: 302 })).toBe('Map.excalidraw has 301 elements.');
});

test('an operation that cannot be refuses them all', async () => {
  const { use } = toolsAt(place, trusted);
  const content = serializeCanvas(emptyCanvas());
  await place.client['file.write']({ path: 'B.excalidraw', content, actor: { kind: 'user', id: 'ada' } });
  // The first operation would be fine alone. The second repeats its id, and the canvas must stay
  // empty.
  const ops = [add('a'), add('a')];
  await expect(use('edit_canvas', { path: 'B.excalidraw', ops })).rejects.toThrow('"a" already exists');
  expect(await use('read_canvas', { path: 'B.excalidraw' })).toEqual({ elements: [], totalElements: 0 });
});

test('other files and protected folders are no canvases', async () => {
  const { use } = toolsAt(place, trusted);
  // The ending must be in lower case, and there must be a name before it.
  for (const other of ['Map.EXCALIDRAW', 'Map.md', 'Art/.excalidraw']) {
    await expect(use('read_canvas', { path: other })).rejects.toThrow(`${other} is not a canvas`);
  }
  const hidden = { path: 'team:agents/X.excalidraw' };
  // Reading answers with the bare refusal, while editing wraps it in an object, even when there
  // are no operations.
  expect(await use('read_canvas', hidden)).toMatch(/holds an agent's settings/);
  expect(await use('edit_canvas', { ...hidden, ops: [] })).toMatchObject({ proposed: false });
});

test('providers understand the form of the operations', async () => {
  const { edit_canvas } = canvasChanges(contextWith());
  const schema = asSchema(edit_canvas!.inputSchema as never);
  // The schema must not describe arrays by position, neither with a list under `items` nor with
  // `additionalItems`.
  expect(JSON.stringify(await schema.jsonSchema)).not.toMatch(/"items":\[|additionalItems/);
  // The simpler form must still refuse an unknown operation.
  const refused = await schema.validate!({ path, ops: [{ op: 'paint' }] });
  expect(refused.success).toBe(false);
});
