// Canvases in traces: each word is a text on the canvas.
import { isCanvasPath } from '@corvelane/protocol';
import { canvasText, emptyCanvas, parseCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { wordsIn } from './ledger.ts';

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz';

/** What a file shows to whoever looks at it. */
export function shownAt(path: string, stored: string): string {
  if (!isCanvasPath(path) || stored === '') return stored;
  return canvasText(parseCanvas(stored))
    .toSorted()
    .map((word) => `${word}\n`)
    .join('');
}

/** How a file stores what it is to show. */
export function storedAt(path: string, shown: string): string {
  if (!isCanvasPath(path)) return shown;
  const elements = wordsIn(shown).map((word) => {
    const number = word.codePointAt(0)! - 0x4e00;
    const index = `b${DIGITS[Math.floor(number / 62)]}${DIGITS[number % 62]}`;
    const place = { x: 0, y: number * 30, width: 20, height: 20 };
    return { id: word, type: 'text', text: word, version: 1, versionNonce: number, index, isDeleted: false, ...place };
  });
  return serializeCanvas({ ...emptyCanvas(), elements });
}
