import { isUnderFolder, movedPath, pageBasename } from '@corvelane/protocol';
import type { EngineConnection } from './connection/connection.ts';
import { inBackground } from './connection/reads.ts';
import type { DeviceTexts } from './device-texts.ts';
import type { DocChannel } from './doc-channel.ts';
import { LiveDocument } from './live-document.ts';
import type { Toasts } from './toasts.ts';
import { unsavedPages } from './unsaved-pages.ts';
import { seedOf, unshownTexts } from './unshown-texts.ts';
import type { OpenPage } from './workspace/open-page.ts';

interface Around {
  person: () => string;
  channel: DocChannel;
  connection: Pick<EngineConnection, 'onLost' | 'onReconnect' | 'ready'>;
  open: OpenPage;
  pathInWorkspace: (path: string) => boolean;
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
export function liveDocuments(around: Around) {
  const { person, channel, connection, open, pathInWorkspace, onFolderBack, device, restoreFromTrash, toast, page } =
    around;
  const documents = new Set<LiveDocument>();
  const holders = new Map<LiveDocument, number>();
  /** What to say of pages that were left because they are gone. */
  const farewells = new Map<LiveDocument, string>();
  /** Pages that this window itself deletes. */
  const removed = new Set<LiveDocument>();
  const unsaved = unsavedPages(device);
  const unshown = unshownTexts({ ...around, shown: documents, tellTrashed });

  const shownAt = (path: string): LiveDocument | undefined => [...documents].find((other) => other.path === path);
  const isShownAgain = ({ id }: LiveDocument): boolean => [...documents].some((document) => document.id === id);

  const keeper = {
    person,
    changed: unsaved.changed,
    written: unsaved.written,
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

  function tellTrashed(path: string, trashed: string | undefined): void {
    if (trashed) tellGone(path, `“${pageBasename(path)}” is gone. Its text is in the trash.`, trashed);
  }
  function tellGone(path: string, sentence: string, trashed: string | undefined): void {
    const restore = async (id: string): Promise<void> => open.showPage(await restoreFromTrash(id));
    const run = (): void => inBackground('Restoring a page', restore(trashed!));
    // Another program may put it back, as with a branch.
    const settled = (): boolean => pathInWorkspace(path);
    toast.show('info', sentence, trashed === undefined ? undefined : { label: 'Restore', run, settled });
  }

  connection.onLost(() => documents.forEach((document) => document.disconnect()));
  connection.onReconnect(() => {
    // Somebody may have gone to a page while the connection was being made.
    const lost = [...documents].filter(({ isOpen }) => !isOpen);
    for (const document of lost) void document.open(document.seed() ?? seedOf(device.get(document.id)));
    unshown.engineCame();
  });
  onFolderBack(() => {
    for (const document of documents) if (document.problem()) void document.openAgain();
    unshown.offerNow();
  });
  page.addEventListener('pagehide', () => documents.forEach(unsaved.keepIfUnsaved));
  open.addPathLifecycleListener({
    moved: (from, to) => {
      const follow = (path: string): string => movedPath(path, from, to);
      for (const document of documents) document.path = follow(document.path);
      for (const text of device.all())
        if (follow(text.name) !== text.name) device.keep({ ...text, name: follow(text.name) });
    },
  });

  return {
    /** Names each page that an editor shows when what was typed there has reached its file. No event tells of that. */
    onPageWritten: unsaved.onWritten,
    /** Whether an editor shows the page, which then knows itself where its file is. */
    hasDocument: (path: string): boolean => shownAt(path) !== undefined,
    /** Whether this device has no room to keep what no file has of the page. */
    isNowhere: ({ id }: LiveDocument): boolean => device.isNowhere(id),
    /** An open page whose text is in no file, because it cannot be written or somebody has to choose. */
    unsavedPage: (): { path: string; waitsForChoice: boolean; isNowhere: boolean } | null => {
      const page = [...documents].find(({ conflict, place }) => conflict() || place() !== 'here');
      if (!page) return null;
      const waitsForChoice = page.conflict() !== null || page.place() === 'gone';
      return { path: page.path, waitsForChoice, isNowhere: device.isNowhere(page.id) };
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
        const kept = unshown.of(path);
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
      unsaved.keepIfUnsaved(document);
      unsaved.leave(document);
      documents.delete(document);
      const farewell = farewells.get(document);
      const isRemovedHere = removed.delete(document);
      farewells.delete(document);
      try {
        const { trashed } = await document.close();
        // Whoever came back to the page has taken its text over, and may have typed since.
        if (isShownAgain(document)) return;
        if (!connected) return unshown.offerNow();
        device.drop(document.id);
        if (isRemovedHere) return;
        if (farewell) tellGone(document.path, farewell, trashed);
        else tellTrashed(document.path, trashed);
      } catch (error) {
        // The file of a text that was saved may be gone too. Another pane that opened the page meanwhile sees to that.
        const isLeft = !isShownAgain(document) && !shownAt(document.path)?.isOpen;
        const seed = connection.ready() && isLeft ? seedLater() : null;
        if (seed) unsaved.keep(document, seed);
        unshown.offerAgain();
        console.warn(`${document.path} could not be closed`, error);
      }
    },
  };
}
