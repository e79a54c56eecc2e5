import type { WorkspaceSettingsPatch } from '@corvelane/protocol';
import { inBackground } from './connection/reads.ts';

const PAUSE_MS = 250;

interface Engine {
  ready: () => boolean;
  patchSettings: (patch: WorkspaceSettingsPatch) => Promise<void>;
  onReconnect: (listener: () => void) => () => void;
}

interface Outcome {
  saved: (patch: WorkspaceSettingsPatch) => void;
  /** The engine does not accept the change, so sending it again would not help. */
  refused: (patch: WorkspaceSettingsPatch, error: unknown) => void;
}

/** Changed settings on their way into the workspace's file. What the engine could not take waits for its return. */
export function settingsOutbox(engine: Engine, page: EventTarget, outcome: Outcome) {
  let pending: WorkspaceSettingsPatch = {};
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function flush(): Promise<void> {
    clearTimeout(timer);
    const patch = pending;
    pending = {};
    if (Object.keys(patch).length === 0) return;
    try {
      await engine.patchSettings(patch);
    } catch (error) {
      if (engine.ready()) return outcome.refused(patch, error);
      pending = laidOver(patch, pending);
      return;
    }
    outcome.saved(patch);
  }
  const send = (): void => inBackground('Saving settings', flush());

  engine.onReconnect(send);
  page.addEventListener('pagehide', send);
  return {
    queue: (patch: WorkspaceSettingsPatch): void => {
      pending = laidOver(pending, patch);
      clearTimeout(timer);
      timer = setTimeout(send, PAUSE_MS);
    },
    flush,
  };
}

/** Field by field within each section. */
function laidOver(older: WorkspaceSettingsPatch, newer: WorkspaceSettingsPatch): WorkspaceSettingsPatch {
  const sections = Object.entries(newer).map(([name, section]) => [
    name,
    { ...older[name as keyof WorkspaceSettingsPatch], ...section },
  ]);
  return { ...older, ...Object.fromEntries(sections) };
}
