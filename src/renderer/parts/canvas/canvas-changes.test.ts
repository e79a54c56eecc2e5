import { type CanvasDocument, type CanvasFileElement, emptyCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { sceneElements } from '@corvelane/scene';
import { expect, test } from 'vitest';
import { type Scene, withFile, withScene } from './canvas-changes.ts';

const box = { type: 'rectangle', width: 9, height: 9, glow: 1, isDeleted: false };
const element = (id: string, version = 1, fields: object = {}): CanvasFileElement => ({
  ...box,
  id,
  index: `a${id}`,
  version,
  versionNonce: version,
  ...fields,
});
const foreign = element('0', 1, { type: 'hologram' });
const picture = element('2', 1, { type: 'image', fileId: 'p', status: 'saved' });
const image = (id: string) => ({ id, mimeType: 'image/png', dataURL: 'data:', created: 1 });
const canvas = (...elements: CanvasFileElement[]): CanvasDocument => ({
  ...emptyCanvas(),
  extra: { kept: true },
  elements,
  appState: { mood: 'calm' },
  files: { p: image('p') },
});
const scene = (elements: readonly CanvasFileElement[], more: Partial<Scene> = {}): Scene => ({
  elements: sceneElements(elements),
  appState: {},
  files: {},
  ...more,
});
const ids = ({ elements }: CanvasDocument): string => elements.map(({ id }) => id).join('');

test('a scene that nobody changed leaves the document as it is', () => {
  const document = canvas(element('1'), picture, foreign);
  expect(withScene(document, scene(document.elements))).toBe(document);
  // The whiteboard marks what it could not decode.
  const failed = { ...picture, status: 'error', version: 2, versionNonce: 99 };
  expect(withScene(document, scene([element('1'), failed]))).toBe(document);
});

test('a change keeps all that the whiteboard does not know', () => {
  const document = canvas(element('1'), picture, foreign);
  const drawn = element('3', 1, { type: 'image', fileId: 'q', status: 'saved' });
  const files = { q: image('q'), unused: image('unused') };
  const next = withScene(document, scene([element('1', 2, { x: 5 }), picture, drawn], { files }));
  expect(next).toMatchObject({ extra: { kept: true }, appState: { mood: 'calm' }, files: { p: {}, q: {} } });
  expect(Object.keys(next.files).toSorted()).toEqual(['p', 'q']);
  expect(next.elements.map(({ id, glow }) => [id, glow])).toEqual(['1', '2', '3', '0'].map((id) => [id, 1]));
  expect(next.elements[1]).toBe(picture);
});

test('what the whiteboard took back while it was drawn is gone', () => {
  const document = canvas(element('1'), element('2'));
  expect(ids(withScene(document, scene([element('1')])))).toBe('1');
});

test.each<[string, CanvasFileElement[], CanvasFileElement[], CanvasFileElement[], string]>([
  ['both add', [element('1')], [element('1'), element('2')], [element('1'), element('3')], '1.1 2.1 3.1'],
  ['deleted by the other', [element('1'), element('2')], [element('1'), element('2')], [element('2')], '2.1'],
  ['deleted by the other, changed here', [element('1')], [element('1', 2)], [], '1.2'],
  ['changed by both', [element('1')], [element('1', 2)], [element('1', 3)], '1.3'],
  ['changed by both, here more often', [element('1')], [element('1', 4)], [element('1', 3)], '1.4'],
  ['an older state came back', [element('1', 5)], [element('1', 5)], [element('1', 2)], '1.2'],
  ['a kind that is unknown here', [foreign], [foreign], [element('0', 2, { type: 'hologram' })], '0.2'],
])('%s', (_, known, here, file, expected) => {
  const merged = withFile(canvas(...here), canvas(...known), canvas(...file));
  expect(merged.elements.map(({ id, version }) => `${id}.${version}`).join(' ')).toBe(expected);
});

test('settings and other fields are those of the file, but for what was changed here', () => {
  const known = { ...canvas(), appState: { gridSize: 20, viewBackgroundColor: 'white' } };
  const here = { ...known, appState: { ...known.appState, gridSize: 5 } };
  const file = { ...known, extra: 2, appState: { ...known.appState, viewBackgroundColor: 'red' } };
  expect(withFile(here, known, file)).toMatchObject({
    extra: 2,
    appState: { gridSize: 5, viewBackgroundColor: 'red' },
  });
});
