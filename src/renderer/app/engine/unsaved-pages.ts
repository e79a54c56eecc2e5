import { bytesToBase64 } from '@corvelane/protocol/util/base64';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { DeviceTexts } from './device-texts.ts';
import type { LiveDocument, WholeSeed } from './live-document.ts';

/** A text that no file has after this long is kept on this device. */
const KEEP_MS = 1000;
/** The engine writes the text of somebody who types without a pause this often. */
const WRITTEN_MS = 1700;
/** So much longer for each letter: the engine takes its time for a long text, and keeping one holds up the next keys. */
const WRITTEN_MS_PER_LETTER = 0.001;
/** Keeping a large text again and again must leave the keys their time. */
const REST_PER_KEEP = 20;

/** Keeps what open pages say and no file does on this device, until a file does. */
export function unsavedPages(device: Pick<DeviceTexts, 'get' | 'keep' | 'drop'>) {
  /** When each page that has unsaved text began to have it. */
  const since = new Map<LiveDocument, number>();
  const timers = new Map<LiveDocument, ReturnType<typeof setTimeout>>();
  /** When each page's text may be kept again while somebody types on. */
  const restedAt = new WeakMap<LiveDocument, number>();
  const writes = new Emitter<string>('Following a page that was written');

  function keep({ id, path }: Pick<LiveDocument, 'id' | 'path'>, { text, base, document }: WholeSeed): void {
    device.keep({ id, kind: 'page', name: path, text, base, document: bytesToBase64(document) });
  }
  function keepIfUnsaved(document: LiveDocument): void {
    const seed = document.isSaved() ? null : document.seed();
    if (seed) keep(document, seed);
  }
  function keepWhileTyping(document: LiveDocument): void {
    const began = performance.now();
    const rest = (restedAt.get(document) ?? 0) - began;
    if (rest > 0) return lookAgain(document, rest);
    keepIfUnsaved(document);
    const now = performance.now();
    restedAt.set(document, now + REST_PER_KEEP * (now - began));
  }

  function lookAgain(document: LiveDocument, afterMs: number): void {
    if (!timers.has(document)) timers.set(document, setTimeout(look, afterMs, document));
  }
  function look(document: LiveDocument): void {
    timers.delete(document);
    if (document.isSaved()) return settled(document);
    const isWritten = document.connected && document.place() === 'here';
    const letters = document.content()?.text.length ?? 0;
    const patience = isWritten ? WRITTEN_MS + letters * WRITTEN_MS_PER_LETTER : KEEP_MS;
    const left = (since.get(document) ?? performance.now()) + patience - performance.now();
    if (left > 0) lookAgain(document, left);
    else keepWhileTyping(document);
  }
  function settled(document: LiveDocument): void {
    since.delete(document);
    device.drop(document.id);
  }

  return {
    keep,
    keepIfUnsaved,
    /** Names each page when what was typed there has reached its file. */
    onWritten: writes.on,
    changed: (document: LiveDocument): void => {
      if (!since.has(document)) since.set(document, performance.now());
      lookAgain(document, KEEP_MS);
    },
    written: (document: LiveDocument): void => {
      if (since.has(document)) writes.emit(document.path);
      if (document.isSaved()) return settled(document);
      if (since.has(document)) since.set(document, performance.now());
      // Whoever types on would otherwise be offered a text that the file has long gone beyond.
      if (device.get(document.id)) keepWhileTyping(document);
    },
    /** The page is closed, and whoever closes it sees to its text. */
    leave: (document: LiveDocument): void => {
      clearTimeout(timers.get(document));
      timers.delete(document);
      since.delete(document);
    },
  };
}
