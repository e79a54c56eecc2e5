import { isUnderFolder, pageBasename } from '@corvelane/protocol';
import { type DocSeed, isReopenConflict } from '@corvelane/protocol/ipc/doc-channel';
import type { EngineConnection } from './connection/connection.ts';
import { inBackground } from './connection/reads.ts';
import type { DocChannel } from './doc-channel.ts';
import { LiveDocument } from './live-document.ts';
import type { Toasts } from './toasts.ts';
import type { OpenPage } from './workspace/open-page.ts';

export type LiveDocuments = ReturnType<typeof liveDocuments>;

/**
 * The open pages of the window, one document for each path however many panes show it. What was typed while the engine
 * was away is kept by path, also after the last pane has closed, until the engine has it or the person gave it up.
 */
export function liveDocuments(
  channel: DocChannel,
  { onLost, onReconnect }: EngineConnection,
  { addPathLifecycleListener }: Pick<OpenPage, 'addPathLifecycleListener'>,
  toast: Toasts,
) {
  let open = new Map<string, LiveDocument>();
  let kept = new Map<string, DocSeed>();
  const holders = new Map<LiveDocument, number>();

  /** A text whose file has changed waits until somebody opens the page and chooses. */
  async function handBack(path: string, seed: DocSeed): Promise<void> {
    try {
      const { docId } = await channel.docOpen(path, () => {}, seed);
      kept.delete(path);
      await channel.docClose(docId);
    } catch (error) {
      if (!isReopenConflict(error)) throw error;
      toast.error(`“${pageBasename(path)}” changed while your text was unsaved. Open it to choose which text to keep.`);
    }
  }

  onLost(() => {
    for (const document of open.values()) document.disconnect();
  });
  onReconnect(() => {
    for (const [path, document] of open) void document.open(document.unsaved() ?? kept.get(path));
    for (const [path, seed] of kept) {
      if (!open.has(path)) inBackground(`Saving what was typed in ${path}`, handBack(path, seed));
    }
  });
  addPathLifecycleListener({
    moved: (from, to) => {
      const follow = (path: string): string => (isUnderFolder(from, path) ? to + path.slice(from.length) : path);
      open = new Map(Array.from(open, ([path, document]) => [(document.path = follow(path)), document]));
      kept = new Map(Array.from(kept, ([path, seed]) => [follow(path), seed]));
    },
  });

  return {
    /** Open pages whose text is not saved, because the person has to choose between it and the file. */
    conflictingPaths: (): string[] => [...open.values()].filter(({ conflict }) => conflict()).map(({ path }) => path),

    /** Every call is answered by one `releaseDocument`. */
    openDocument: (path: string): LiveDocument => {
      let document = open.get(path);
      if (!document) {
        document = new LiveDocument(path, channel, () => kept.delete(document!.path));
        open.set(path, document);
        void document.open(kept.get(path));
      }
      holders.set(document, (holders.get(document) ?? 0) + 1);
      return document;
    },

    releaseDocument: async (document: LiveDocument): Promise<void> => {
      const left = (holders.get(document) ?? 0) - 1;
      if (left > 0) return void holders.set(document, left);
      if (!holders.delete(document)) return;
      const { path, connected } = document;
      const unsaved = document.unsaved();
      const wasShown = document.content() !== null;
      open.delete(path);
      const keep = (): void => {
        if (unsaved) kept.set(path, unsaved);
        else if (wasShown) kept.delete(path);
      };
      if (!connected) keep();
      await document.close().catch(keep);
    },
  };
}
