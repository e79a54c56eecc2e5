import type { Awareness } from 'y-protocols/awareness';
import type { YjsShadowDoc } from '../../documents/shadow-doc.ts';
import type { EngineState, LiveDocument } from '../state.ts';

/** Somebody who types without a pause still finds the page in its file within two seconds, the write included. */
const LONGEST_UNWRITTEN_MS = 1500;
/** A disk that is full, or a folder that is read-only, is tried again after this long. */
const NEXT_TRY_MS = 5000;

/** The document of a handle or of a page path. A handle follows its document wherever it goes. */
export function liveDoc({ pages }: EngineState, reference: string): LiveDocument | undefined {
  return pages.byHandle.get(reference) ?? pages.at.get(reference);
}

/** Where the document stands; nothing while it has no file. */
export const standsAt = ({ pages }: EngineState, document: LiveDocument): string | null =>
  pages.at.get(document.path) === document ? document.path : null;

export const openDocuments = ({ pages }: EngineState): { path: string; shadow: YjsShadowDoc }[] =>
  Array.from(pages.at, ([path, { shadow }]) => ({ path, shadow }));

/** A name for one editor's use of the page. */
export function docHandle({ pages }: EngineState, page: string | LiveDocument): string {
  const document = typeof page === 'string' ? pages.at.get(page) : page;
  if (!document) throw new Error(`doc not open: ${String(page)}`);
  pages.lastHandle += 1;
  const handle = `doc:${pages.lastHandle}`;
  pages.byHandle.set(handle, document);
  return handle;
}

export function adoptAwareness({ pages }: EngineState, path: string, awareness: Awareness): void {
  const document = pages.at.get(path);
  if (document) document.awareness = awareness;
}

/** Has the document written once its editors pause, and at the latest soon. */
export function scheduleRender(engine: EngineState, document: LiveDocument): void {
  // Not the time of day, which somebody may set back.
  const now = performance.now();
  document.unwrittenSince ??= now;
  const latest = document.unwrittenSince + LONGEST_UNWRITTEN_MS - now;
  writeAfter(document, Math.max(0, Math.min(engine.renderDebounceMs, latest)));
}

/** Until it can be written, the text is nowhere but in the document. */
export function tryAgainLater(document: LiveDocument): void {
  if (!document.renderTimer && !document.isOver) writeAfter(document, NEXT_TRY_MS).unref();
}

export function cancelRender(document: LiveDocument): void {
  if (document.renderTimer) clearTimeout(document.renderTimer);
  document.renderTimer = null;
  document.unwrittenSince = null;
}

function writeAfter(document: LiveDocument, delayMs: number): NodeJS.Timeout {
  if (document.renderTimer) clearTimeout(document.renderTimer);
  const timer = setTimeout(() => {
    document.renderTimer = null;
    document.write();
  }, delayMs);
  document.renderTimer = timer;
  return timer;
}
