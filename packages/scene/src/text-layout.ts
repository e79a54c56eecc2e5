import { redrawTextBoundingBox, Scene } from '#library';
import type { CanvasFileElement } from '@corvelane/protocol';
import type { ExcalidrawElement, ExcalidrawTextElement } from '@excalidraw/element/types';

const CONTENT = ['type', 'text', 'originalText', 'fontSize', 'fontFamily', 'lineHeight', 'containerId'];
const PLACE = ['x', 'y', 'width', 'height', 'angle'];

/**
 * Measures a text whose author gave fields that change its size but no size, and places a label in its container,
 * which grows to hold it. A text without a size would count as invisible: it is never sent to anybody, and the
 * editor deletes it.
 */
export function layOutText(
  elements: readonly CanvasFileElement[],
  id: string,
  given: Readonly<Record<string, unknown>>,
): readonly CanvasFileElement[] {
  const stored = elements.find((element) => element.id === id);
  const sized = given.width !== undefined && given.height !== undefined;
  if (stored?.type !== 'text' || sized || !CONTENT.some((field) => field in given)) return elements;

  // The library changes the elements it is given.
  const text = { ...stored };
  const holder = elements.find((element) => element.id === stored.containerId);
  const container = holder && { ...holder };
  const scene = new Scene((container ? [container, text] : [text]) as unknown[] as ExcalidrawElement[], {
    skipValidation: true,
  });
  redrawTextBoundingBox(
    text as unknown as ExcalidrawTextElement,
    (container as unknown as ExcalidrawElement | undefined) ?? null,
    scene,
  );
  const place = Object.fromEntries(PLACE.map((field) => [field, given[field] ?? text[field]]));
  return elements.map((element) => {
    if (element === stored) return { ...stored, text: text.text, ...place };
    return element === holder ? grown(holder, container!) : element;
  });
}

function grown(before: CanvasFileElement, { width, height, versionNonce }: CanvasFileElement): CanvasFileElement {
  if (width === before.width && height === before.height) return before;
  return { ...before, width, height, version: before.version + 1, versionNonce };
}
