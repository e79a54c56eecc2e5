import { z } from '@corvelane/protocol';
import type { DeviceTexts } from './device-texts.ts';
import type { KeptFiles } from './kept-files.ts';

/** Somebody who types without a pause has this much to lose at most. */
const KEEP_MS = 1000;

export interface KeptForm<Fields> {
  /** What was typed here before and never saved; null when there is none. */
  readonly left: Fields | null;
  /** For every change of a field. */
  keep(fields: Fields): void;
  /** The form was saved, or given up by the person. */
  drop(): void;
}

/**
 * Keeps what somebody types in a form, and the files they pick, until it is saved, also when the window closes or the
 * engine is away. Wherever such a form is shown again it begins with what is left.
 */
export function keptForms(device: DeviceTexts, files: KeptFiles, page: EventTarget) {
  /** What the device does not have yet, by the form's id. */
  const unwritten = new Map<string, () => void>();
  const writeAll = (): void => unwritten.forEach((write) => write());
  page.addEventListener('pagehide', writeAll);

  /** `name` tells the form from all others, as "task:new" or "agent:agt_scout" do. */
  const keptForm = <Fields>(name: string, schema: z.ZodType<Fields>): KeptForm<Fields> => {
    writeAll(); // somebody may come back at once
    const kept = device.all().find((text) => text.kind === 'form' && text.name === name);
    const id = kept?.id ?? crypto.randomUUID();
    let latest = '';
    let timer: ReturnType<typeof setTimeout> | undefined;
    const write = (): void => {
      clearTimeout(timer);
      unwritten.delete(id);
      files.drop(device.get(id)?.text ?? '', latest);
      device.keep({ id, kind: 'form', name, text: latest });
    };
    return {
      left: kept ? (schema.safeParse(files.fromText(kept.text)).data ?? null) : null,
      keep: (fields) => {
        latest = files.toText(fields); // a closing window has no time for files
        if (unwritten.has(id)) return;
        unwritten.set(id, write);
        timer = setTimeout(write, KEEP_MS);
      },
      drop: () => {
        clearTimeout(timer);
        unwritten.delete(id);
        files.drop((device.get(id)?.text ?? '') + latest);
        device.drop(id);
      },
    };
  };

  return {
    keptForm,
    /** What it was about is gone. */
    dropForm: async (name: string): Promise<void> => {
      keptForm(name, z.unknown()).drop();
      await device.dropForms(name);
    },
  };
}
