import { isUnderFolder, pageBasename } from '@corvelane/protocol';
import { type DocSeed, isReopenConflict } from '@corvelane/protocol/ipc/doc-channel';
import { base64ToBytes, bytesToBase64 } from '@corvelane/protocol/util/base64';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { KeptText } from '@corvelane/shared/bridge/kept-texts';
import type { EngineConnection } from './connection/connection.ts';
import { inBackground } from './connection/reads.ts';
import type { DeviceTexts } from './device-texts.ts';
import type { DocChannel } from './doc-channel.ts';
import { LiveDocument, type WholeSeed } from './live-document.ts';
import type { Toasts } from './toasts.ts';
import type { OpenPage } from './workspace/open-page.ts';

/** A text that no file has after this long is kept on this device. */
const KEEP_MS = 1000;
/** The engine writes the text of somebody who types without a pause this often. */
const WRITTEN_MS = 1700;
/** So much longer for each letter: the engine takes its time for a long text, and keeping one holds up the next keys. */
const WRITTEN_MS_PER_LETTER = 0.001;
const HAND_BACK_MS = 5000;
/** Keeping a large text again and again must leave the keys their time. */
const REST_PER_KEEP = 20;

interface Around {
  person: () => string;
  channel: DocChannel;
  connection: Pick<EngineConnection, 'onLost' | 'onReconnect' | 'ready'>;
  open: OpenPage;
  onFolderBack: (hear: () => void) => unknown;
  device: DeviceTexts;
  restoreFromTrash: (id: string) => Promise<string>;
  toast: Toasts;
  page: EventTarget;
}

/**
 * The open pages of the window, one document for each however many panes show it. What they say and no file does is kept on
 * this device, and offered to the engine again: by the page when it is shown, else by itself.
 */
export function liveDocuments({
  person,
  channel,
  connection,
  open,
  onFolderBack,
  device,
  restoreFromTrash,
  toast,
  page,
}: Around) {
  const documents = new Set<LiveDocument>();
  const holders = new Map<LiveDocument, number>();
  /** When each page that has unsaved text began to have it. */
  const unsavedSince = new Map<LiveDocument, number>();
  const timers = new Map<LiveDocument, ReturnType<typeof setTimeout>>();
  /** When each page's text may be kept again while somebody types on. */
  const restedAt = new WeakMap<LiveDocument, number>();
  /** What to say of pages that were left because they are gone. */
  const farewells = new Map<LiveDocument, string>();
  /** Pages that this window itself deletes. */
  const removed = new Set<LiveDocument>();
  /** Pages whose kept text was refused since the engine came, because somebody has to choose. */
  const refused = new Set<string>();
  const writes = new Emitter<string>('Following a page that was written');
  let handingBack: ReturnType<typeof setTimeout> | undefined;

  const shownAt = (path: string): LiveDocument | undefined => [...documents].find((other) => other.path === path);
  const isShown = (id: string): boolean => [...documents].some((document) => document.id === id);
  const waiting = (): KeptText[] => device.all().filter(({ id, kind }) => kind === 'page' && !isShown(id));

  // What the device keeps -------------------------------------------------------------------------------------------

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
    const since = unsavedSince.get(document) ?? performance.now();
    const isWritten = document.connected && document.place() === 'here';
    const letters = document.content()?.text.length ?? 0;
    const patience = isWritten ? WRITTEN_MS + letters * WRITTEN_MS_PER_LETTER : KEEP_MS;
    const left = since + patience - performance.now();
    if (left > 0) lookAgain(document, left);
    else keepWhileTyping(document);
  }
  function settled(document: LiveDocument): void {
    unsavedSince.delete(document);
    device.drop(document.id);
  }
  const keeper = {
    person,
    changed: (document: LiveDocument): void => {
      if (!unsavedSince.has(document)) unsavedSince.set(document, performance.now());
      lookAgain(document, KEEP_MS);
    },
    written: (document: LiveDocument): void => {
      if (unsavedSince.has(document)) writes.emit(document.path);
      if (document.isSaved()) return settled(document);
      if (unsavedSince.has(document)) unsavedSince.set(document, performance.now());
      // Whoever types on would otherwise be offered a text that the file has long gone beyond.
      if (device.get(document.id)) keepWhileTyping(document);
    },
    moved: open.followMove,
    /**
     * A text that is saved nowhere else stays on screen, under a bar. So does one that somebody is writing: the next words
     * would go to whatever takes its place, be it a message to an agent.
     */
    gone: (document: LiveDocument, deleted: boolean): void => {
      if (!document.isSaved() || document.isBeingWritten()) return;
      const what = deleted ? 'was deleted.' : 'was deleted or moved outside the app.';
      farewells.set(document, `“${pageBasename(document.path)}” ${what}`);
      open.leavePage(document.path);
    },
  };

  // Texts that no page shows ----------------------------------------------------------------------------------------

  function tellGone(path: string, farewell: string | undefined, trashed: string | undefined): void {
    const sentence = farewell ?? (trashed && `“${pageBasename(path)}” is gone. Its text is in the trash.`);
    if (!sentence) return;
    const restore = async (id: string): Promise<void> => open.showPage(await restoreFromTrash(id));
    const run = (): void => inBackground('Restoring a page', restore(trashed!));
    toast.show('info', sentence, trashed === undefined ? undefined : { label: 'Restore', run });
  }

  async function handBack(kept: KeptText): Promise<void> {
    const { id, name } = kept;
    try {
      const { docId } = await channel.docOpen(name, () => {}, seedOf(kept));
      const { trashed } = await channel.docClose(docId);
      if (isShown(id)) return;
      device.drop(id);
      tellGone(name, undefined, trashed);
    } catch (error) {
      if (!isReopenConflict(error)) throw error;
      if (refused.has(name)) return;
      refused.add(name);
      const run = (): void => open.showPage(name);
      const sentence = `“${pageBasename(name)}” changed while your text was unsaved. Open it to choose which text to keep.`;
      toast.error(sentence, { label: 'Open', run });
    }
  }
  /** Goes on as long as there is something that nobody shows and nobody has to choose about. */
  function handBackAll(): void {
    handingBack = undefined;
    if (!connection.ready()) return;
    const left = waiting().filter(({ name }) => !refused.has(name));
    for (const kept of left) {
      if (!shownAt(kept.name)) inBackground(`Saving what was typed in ${kept.name}`, handBack(kept));
    }
    if (left.length > 0) handBackLater(HAND_BACK_MS);
  }
  function handBackLater(afterMs: number): void {
    handingBack ??= setTimeout(handBackAll, afterMs);
  }

  connection.onLost(() => documents.forEach((document) => document.disconnect()));
  connection.onReconnect(() => {
    refused.clear();
    // Somebody may have gone to a page while the connection was being made.
    const lost = [...documents].filter(({ isOpen }) => !isOpen);
    for (const document of lost) void document.open(document.seed() ?? seedOf(device.get(document.id)));
    // The pages of the window come first.
    handBackLater(KEEP_MS);
  });
  onFolderBack(() => {
    for (const document of documents) if (document.problem()) void document.openAgain();
    handBackLater(0);
  });
  page.addEventListener('pagehide', () => documents.forEach(keepIfUnsaved));
  open.addPathLifecycleListener({
    moved: (from, to) => {
      const follow = (path: string): string => (isUnderFolder(from, path) ? to + path.slice(from.length) : path);
      for (const document of documents) document.path = follow(document.path);
      for (const text of device.all())
        if (follow(text.name) !== text.name) device.keep({ ...text, name: follow(text.name) });
    },
  });

  return {
    /** Names each page that an editor shows when what was typed there has reached its file. No event tells of that. */
    onPageWritten: writes.on,
    /** Whether an editor shows the page, which then knows itself where its file is. */
    hasDocument: (path: string): boolean => shownAt(path) !== undefined,
    /** An open page whose text is in no file, because it cannot be written or somebody has to choose. */
    unsavedPage: (): { path: string; waitsForChoice: boolean } | null => {
      const page = [...documents].find(({ conflict, place }) => conflict() || place() !== 'here');
      return page ? { path: page.path, waitsForChoice: page.conflict() !== null || page.place() === 'gone' } : null;
    },

    /** Nothing need be said of pages that the person deletes in this window. Answers how to take that back. */
    expectRemoval: (path: string): (() => void) => {
      const going = [...documents].filter((document) => isUnderFolder(path, document.path));
      for (const document of going) removed.add(document);
      return () => going.forEach((document) => removed.delete(document));
    },

    /** Every call is answered by one `releaseDocument`. */
    openDocument: (path: string): LiveDocument => {
      let document = shownAt(path);
      if (!document) {
        const kept = waiting().find(({ name }) => name === path);
        document = new LiveDocument(path, kept?.id ?? crypto.randomUUID(), channel, keeper);
        documents.add(document);
        void document.open(seedOf(kept));
      }
      holders.set(document, (holders.get(document) ?? 0) + 1);
      return document;
    },

    releaseDocument: async (document: LiveDocument): Promise<void> => {
      const left = (holders.get(document) ?? 0) - 1;
      if (left > 0) return void holders.set(document, left);
      if (!holders.delete(document)) return;
      const seedLater = document.seedLater();
      const { connected } = document;
      keepIfUnsaved(document);
      documents.delete(document);
      clearTimeout(timers.get(document));
      timers.delete(document);
      unsavedSince.delete(document);
      const farewell = farewells.get(document);
      const isRemovedHere = removed.delete(document);
      farewells.delete(document);
      try {
        const { trashed } = await document.close();
        // Whoever came back to the page has taken its text over, and may have typed since.
        if (isShown(document.id)) return;
        if (!connected) return handBackLater(0);
        device.drop(document.id);
        if (!isRemovedHere) tellGone(document.path, farewell, trashed);
      } catch (error) {
        // The file of a text that was saved may be gone too.
        const seed = connection.ready() && !isShown(document.id) ? seedLater() : null;
        if (seed) keep(document, seed);
        handBackLater(HAND_BACK_MS);
        console.warn(`${document.path} could not be closed`, error);
      }
    },
  };
}

function seedOf(kept: KeptText | undefined): DocSeed | undefined {
  if (!kept) return undefined;
  const { text, base, document } = kept;
  return {
    text,
    ...(base !== undefined && { base }),
    ...(document !== undefined && { document: base64ToBytes(document) }),
  };
}
