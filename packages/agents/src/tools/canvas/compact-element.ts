import type { CanvasFileElement } from '@corvelane/protocol';
import { requiredFieldsFor } from '@corvelane/protocol/model/canvas/canvas-elements';

const PLACE = ['x', 'y', 'width', 'height'] as const;

/** What an agent needs of an element to know it and to make another like it. */
export function compactElement(element: CanvasFileElement): Record<string, unknown> {
  const { id, type, text, name } = element;
  const shown = new Set<string>(['id', 'type', ...PLACE]);
  if (text) shown.add('text');
  if (type === 'frame' && name) shown.add('name');
  for (const field of requiredFieldsFor(type)) shown.add(field);
  const fields = [...shown].filter((field) => element[field] !== undefined);
  return { ...Object.fromEntries(fields.map((field) => [field, element[field]])), id, type };
}
