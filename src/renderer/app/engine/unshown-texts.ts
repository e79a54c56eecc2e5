import { pageBasename } from '@corvelane/protocol';
import { type DocSeed, isReopenConflict } from '@corvelane/protocol/ipc/doc-channel';
import { base64ToBytes } from '@corvelane/protocol/util/base64';
import type { KeptText } from '@corvelane/shared/bridge/kept-texts';
import type { EngineConnection } from './connection/connection.ts';
import { inBackground } from './connection/reads.ts';
import type { DeviceTexts } from './device-texts.ts';
import type { DocChannel } from './doc-channel.ts';
import type { LiveDocument } from './live-document.ts';
import type { Toasts } from './toasts.ts';
import type { OpenPage } from './workspace/open-page.ts';

/** The pages that the window shows come first. */
const AFTER_SHOWN_MS = 1000;
const NEXT_TRY_MS = 5000;

interface Around {
  device: Pick<DeviceTexts, 'all' | 'drop'>;
  channel: DocChannel;
  connection: Pick<EngineConnection, 'ready'>;
  open: Pick<OpenPage, 'showPage'>;
  toast: Toasts;
  /** The pages that editors show. */
  shown: ReadonlySet<LiveDocument>;
  /** Called when a text went to the trash, since its page has no file any more. */
  tellTrashed: (path: string, trashed: string | undefined) => void;
}

/** Texts of pages that this device keeps and no editor shows. They are offered to the engine until it has taken them. */
export function unshownTexts({ device, channel, connection, open, toast, shown, tellTrashed }: Around) {
  /** Pages whose text was refused since the engine came, because somebody has to choose. */
  const refused = new Set<string>();
  let offering: ReturnType<typeof setTimeout> | undefined;

  const isShown = (wanted: Partial<Pick<LiveDocument, 'id' | 'path'>>): boolean =>
    Array.from(shown).some(({ id, path }) => id === wanted.id || path === wanted.path);
  const waiting = (): KeptText[] => device.all().filter(({ id, kind }) => kind === 'page' && !isShown({ id }));

  async function offer(kept: KeptText): Promise<void> {
    const { id, name } = kept;
    try {
      const { docId } = await channel.docOpen(name, () => {}, seedOf(kept));
      const { trashed } = await channel.docClose(docId);
      if (isShown({ id })) return;
      device.drop(id);
      tellTrashed(name, trashed);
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
  function offerAll(): void {
    offering = undefined;
    if (!connection.ready()) return;
    const left = waiting().filter(({ name }) => !refused.has(name));
    for (const kept of left) {
      if (!isShown({ path: kept.name })) inBackground(`Saving what was typed in ${kept.name}`, offer(kept));
    }
    if (left.length > 0) offerLater(NEXT_TRY_MS);
  }
  function offerLater(afterMs: number): void {
    offering ??= setTimeout(offerAll, afterMs);
  }

  return {
    /** What waits for a page that is about to be shown. */
    of: (path: string): KeptText | undefined => waiting().find(({ name }) => name === path),
    offerNow: (): void => offerLater(0),
    offerAgain: (): void => offerLater(NEXT_TRY_MS),
    engineCame: (): void => {
      refused.clear();
      offerLater(AFTER_SHOWN_MS);
    },
  };
}

/** A kept text as the engine takes it. */
export function seedOf(kept: KeptText | undefined): DocSeed | undefined {
  if (!kept) return undefined;
  const { text, base, document } = kept;
  return {
    text,
    ...(base !== undefined && { base }),
    ...(document !== undefined && { document: base64ToBytes(document) }),
  };
}
