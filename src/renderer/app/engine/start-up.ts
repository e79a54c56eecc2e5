import { signal } from '@angular/core';
import { isRefusal, NOT_AVAILABLE, PROTOCOL_MISMATCH, PROTOCOL_VERSION } from '@corvelane/protocol';
import type { SystemBridge } from '@corvelane/shared/bridge/system';
import type { Concerns, Read } from './concerns.ts';
import { type EngineConnection, isCutOff } from './connection/connection.ts';
import { inBackground, logged } from './connection/reads.ts';
import type { Toasts } from './toasts.ts';
import type { PathNotices } from './workspace/path-notices.ts';

/** A workspace without one of its services still has all the others. */
function unlessAbsent(error: unknown): void {
  if (!isRefusal(error, NOT_AVAILABLE)) throw error;
}

async function readLater(reads: readonly Read[]): Promise<void> {
  await Promise.all(reads.map((read) => read().catch(logged('a boot read did not finish'))));
}

/** Connects the window to the workspace, at the start and whenever the engine has come back. */
export function startUp(
  connection: EngineConnection,
  bridge: Pick<SystemBridge, 'revealInFinder'>,
  refreshTree: () => Promise<void>,
  { first, later }: Pick<Concerns, 'first' | 'later'>,
  { reportLinksLeftBehind }: PathNotices,
  toast: Toasts,
  firstPage: Promise<void>,
) {
  const workspaceName = signal('');
  const workspaceId = signal('');
  let connecting: Promise<void> | null = null;
  let settled = Promise.resolve();

  async function openWorkspace() {
    try {
      return await connection.client['workspace.open']({ path: '', protocolVersion: PROTOCOL_VERSION });
    } catch (error) {
      if (isRefusal(error, PROTOCOL_MISMATCH)) connection.onEngineUnavailable({ code: PROTOCOL_MISMATCH });
      throw error;
    }
  }

  function reportHistorySetAside(path: string): void {
    const run = (): void => inBackground('Showing the old history', bridge.revealInFinder(path));
    toast.error("This workspace's history could not be read. It was set aside and a new history was started.", {
      label: 'Reveal in Finder',
      run,
    });
  }

  async function connectOnce(readMore: Read): Promise<void> {
    await connection.open();
    const workspace = await openWorkspace();
    workspaceName.set(workspace.name);
    reportLinksLeftBehind(workspace.failedPages);
    if (workspace.setAsideHistoryPath) reportHistorySetAside(workspace.setAsideHistoryPath);
    workspaceId.set(workspace.workspaceId);
    const more = readMore();
    more.catch(() => {}); // told below
    await Promise.all([refreshTree(), ...first.map((read) => read().catch(unlessAbsent))]);
    connection.settle();
    settled = firstPage.then(() => readLater(later));
    await more;
  }

  async function connectAnyhow(readMore: Read): Promise<void> {
    for (;;) {
      try {
        return await connectOnce(readMore);
      } catch (error) {
        if (!isCutOff(error)) throw error;
      }
    }
  }

  /**
   * Whoever asks while a connection is being made waits for the same one. What only the asker needs for the first screen
   * is read beside the rest.
   */
  async function connect(readMore: Read = async () => {}): Promise<void> {
    if (connection.ready() || connecting) {
      await connecting;
      await readMore();
      return;
    }
    connecting = connectAnyhow(readMore).finally(() => (connecting = null));
    await connecting;
  }
  connection.onCutOff(() => inBackground('Connecting again', connect()));

  return {
    workspaceName: workspaceName.asReadonly(),
    workspaceId: workspaceId.asReadonly(),
    connect,
    /** The reads that `connect` did not wait for. */
    settled: (): Promise<void> => settled,
  };
}
