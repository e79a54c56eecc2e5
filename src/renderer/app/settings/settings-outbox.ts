import { isRefusal, WORKSPACE_MISSING, type WorkspaceSettingsPatch } from '@corvelane/protocol';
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

/** Changed settings on their way into the workspace's file. They wait for an engine or a folder that is gone to return. */
export function settingsOutbox(engine: SettingsEngine, { saved, refused }: Outcome) {
  let pending: WorkspaceSettingsPatch = {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Sent and not yet answered, in order. */
  const underWay = new Map<WorkspaceSettingsPatch, Promise<void>>();
  /** What was changed since each read of the file began, which may have missed it. */
  const reads = new Set<{ changed: WorkspaceSettingsPatch }>();
  const canWait = (error: unknown): boolean => !engine.ready() || isRefusal(error, WORKSPACE_MISSING);
  const unsaved = (): WorkspaceSettingsPatch => [...underWay.keys(), pending].reduce(laidOver);

  async function send(patch: WorkspaceSettingsPatch): Promise<void> {
    try {
      await engine.patchSettings(patch);
    } catch (error) {
      if (!canWait(error)) {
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

  /** Answers when everything changed so far is in the file. */
  async function flush(): Promise<void> {
    clearTimeout(timer);
    const patch = pending;
    pending = {};
    if (Object.keys(patch).length > 0) underWay.set(patch, send(patch));
    await Promise.all(underWay.values());
  }

  /** The window's error handler tells the person of a refusal. */
  function flushInBackground(): void {
    void flush().catch((error: unknown) => {
      if (!canWait(error)) throw error;
    });
  }

  return {
    /** What the file holds, or will when all that was changed here is in it. */
    async readOver<File extends WorkspaceSettingsPatch>(read: () => Promise<File>): Promise<File> {
      const open = { changed: unsaved() };
      reads.add(open);
      try {
        return laidOver(await read(), open.changed);
      } finally {
        reads.delete(open);
      }
    },
    queue: (patch: WorkspaceSettingsPatch): void => {
      for (const open of reads) open.changed = laidOver(open.changed, patch);
      pending = laidOver(pending, patch);
      clearTimeout(timer);
      timer = setTimeout(flushInBackground, PAUSE_MS);
    },
    flush,
    flushInBackground,
  };
}
