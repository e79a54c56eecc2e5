import { signal } from '@angular/core';
import type { KeptText, KeptTextsBridge } from '@corvelane/shared/bridge/kept-texts';
import { toggled } from '../../ui/behaviour/toggled.ts';
import type { Concern } from './concerns.ts';
import { inBackground } from './connection/reads.ts';
import type { KeptFiles } from './kept-files.ts';

export type DeviceTexts = ReturnType<typeof deviceTexts>['offers'];
type Keepable = Omit<KeptText, 'workspace'>;

/** The texts of this workspace that are in no file, as this device keeps them: also those of earlier windows. */
export function deviceTexts(
  bridge: KeptTextsBridge,
  files: Pick<KeptFiles, 'load' | 'drop'>,
  workspace: () => string,
  page: EventTarget,
) {
  const texts = new Map<string, KeptText>();
  /** The device is full as well. The shell tries them again as long as it runs. */
  const nowhere = signal<ReadonlySet<string>>(new Set());
  const markNowhere = (id: string, isNowhere: boolean): void => {
    if (nowhere().has(id) !== isNowhere) nowhere.update((ids) => toggled(ids, id, isNowhere));
  };

  async function write(text: KeptText): Promise<void> {
    const isKept = await bridge.keep(text);
    markNowhere(text.id, !isKept && texts.get(text.id) === text);
  }

  // The shell then asks whether to stay.
  page.addEventListener('beforeunload', (event) => {
    if (nowhere().size > 0) event.preventDefault();
  });

  const load = async (): Promise<void> => {
    const stored = await bridge.list(workspace()).catch((error: unknown) => {
      console.error('The texts that this device keeps could not be read', error);
      return [];
    });
    await files.load(stored.map(({ text }) => text));
    for (const text of stored) if (!texts.has(text.id)) texts.set(text.id, text);
  };

  const drop = (id: string): void => {
    if (!texts.delete(id)) return;
    markNowhere(id, false);
    inBackground('Dropping a text that was kept', bridge.drop(workspace(), id));
  };

  return {
    offers: {
      all: (): readonly KeptText[] => [...texts.values()],
      get: (id: string): KeptText | undefined => texts.get(id),
      /** Whether the device is too full to keep the text, which is in this window alone. */
      isNowhere: (id: string): boolean => nowhere().has(id),
      /** Leaves the window at once, since it may be closing. */
      keep: (text: Keepable): void => {
        const kept = { ...text, workspace: workspace() };
        texts.set(kept.id, kept);
        inBackground(`Keeping ${kept.name} on this device`, write(kept));
      },
      drop,
      /** What other windows have kept since this one opened goes as well. */
      dropForms: async (name: string): Promise<void> => {
        for (const text of await bridge.list(workspace())) {
          if (text.kind !== 'form' || text.name !== name) continue;
          texts.set(text.id, text);
          files.drop(text.text);
          drop(text.id);
        }
      },
    },
    first: [load],
  } satisfies Concern<object>;
}
