import type { EngineEvent } from '@corvelane/protocol';
import type { Emitter } from '@corvelane/protocol/util/emitter';
import type { DeviceSession } from '@corvelane/shared/engine-messages';
import type { Service, Workspace } from '../../workspace/workspace.ts';

/** Its last writes may be many. */
const SAVING_MS = 15_000;

/** The person's own folder, opened once more on its own to follow the account. */
export interface PersonalFolder {
  readonly engine: { readonly events: Emitter<EngineEvent> };
  session(signIn: DeviceSession | null): void;
  stop(): Promise<void>;
}

export interface PersonalFolderOpening {
  /** Nothing, when it could not be opened. Without it the workspace works all the same. */
  readonly opened: Promise<PersonalFolder | null>;
}

type Open = (workspace: Workspace) => Promise<PersonalFolder | null>;

export const personalFolderBy = (open: Open): Service<PersonalFolderOpening> => ({
  start(workspace, ending) {
    const opened = follow(open, workspace).catch((error: unknown) => {
      console.error('the personal folder could not be opened', error);
      return null;
    });
    // The workspace's last writes may be to this folder.
    ending.addLast('the personal folder', async () => (await opened)?.stop(), SAVING_MS);
    return { opened };
  },
});

async function follow(open: Open, workspace: Workspace): Promise<PersonalFolder | null> {
  const { engine, secrets, cloud } = workspace;
  const folder = await open(workspace);
  if (!folder) return null;
  // The sign-in may be another one than when the opening began.
  folder.session(secrets.current.cloudSession);
  secrets.changed.on(() => folder.session(secrets.current.cloudSession));
  folder.engine.events.on((event) => {
    if (event.type === 'cloud.activity') engine.events.emit(event);
    // Windows take it as a sign to ask for both folders, and show what it brings as the workspace's.
    if (event.type === 'cloud.status') engine.events.emit({ type: 'cloud.status', status: cloud.status() });
  });
  return folder;
}

/** This build has no account that the folder could follow. */
export const personalFolder = personalFolderBy(() => Promise.resolve(null));
