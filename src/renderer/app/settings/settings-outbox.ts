import type { WorkspaceSettingsPatch } from '@corvelane/protocol';
import { laidOver } from './patches.ts';

const PAUSE_MS = 250;

export interface SettingsEngine {
  ready: () => boolean;
  patchSettings: (patch: WorkspaceSettingsPatch) => Promise<void>;
}

interface Outcome {
  saved: (patch: WorkspaceSettingsPatch) => Promise<void>;
  /** The engine does not accept the change, so sending it again would not help. */
  refused: (patch: WorkspaceSettingsPatch, error: unknown) => Promise<void>;
}

/** Changed settings on their way into the workspace's file. What a lost engine did not take waits for its return. */
export function settingsOutbox(engine: SettingsEngine, { saved, refused }: Outcome) {
  let pending: WorkspaceSettingsPatch = {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Sent and not yet answered, in order. */
  const underWay = new Set<WorkspaceSettingsPatch>();
  const unsaved = (): WorkspaceSettingsPatch => [...underWay, pending].reduce(laidOver);

  async function flush(): Promise<void> {
    clearTimeout(timer);
    const patch = pending;
    if (Object.keys(patch).length === 0) return;
    pending = {};
    underWay.add(patch);
    try {
      await engine.patchSettings(patch);
    } catch (error) {
      if (engine.ready()) {
        underWay.delete(patch);
        return refused(patch, error);
      }
      pending = unsaved();
      underWay.clear();
      throw error;
    }
    underWay.delete(patch);
    return saved(patch);
  }

  /** The window's error handler tells the person of a refusal. */
  function flushInBackground(): void {
    void flush().catch((error: unknown) => {
      if (engine.ready()) throw error;
    });
  }

  return {
    /** What the file does not hold yet, as far as the window knows. */
    unsaved,
    queue: (patch: WorkspaceSettingsPatch): void => {
      pending = laidOver(pending, patch);
      clearTimeout(timer);
      timer = setTimeout(flushInBackground, PAUSE_MS);
    },
    flush,
    flushInBackground,
  };
}
