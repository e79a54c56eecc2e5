import { existsSync } from 'node:fs';
import { REPLICA_DB } from '@corvelane/core/replica/registry/replica-db';
import { PersonalFolder } from '@corvelane/core/sync/personal-folder';
import { copyAgentMemory, moveAgentMemory } from '@corvelane/core/sync/agent-memory';
import { appFolder } from '@corvelane/core/workspace/app-folder';
import { type EngineHandlers, NOT_AVAILABLE, RpcError } from '@corvelane/protocol';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Service, Workspace } from '../../workspace/workspace.ts';

/** Its last writes may be many. */
const SAVING_MS = 15_000;

interface PersonalFolderOpening {
  /** Null as long as nobody needed it, or when it could not be opened. The workspace works all the same. */
  readonly opened: Promise<PersonalFolder | null>;
  /** Opens it, unless that is done. */
  readonly open: () => Promise<PersonalFolder | null>;
}

type Open = (workspace: Workspace) => Promise<PersonalFolder>;

/** The person's own folder, opened once more on its own to follow the account. */
export const personalFolderBy = (open: Open): Service<PersonalFolderOpening> => ({
  start(workspace, ending) {
    const { cloud, secrets, start } = workspace;
    let opened: Promise<PersonalFolder | null> | undefined;
    const openOnce = (): Promise<PersonalFolder | null> =>
      (opened ??= follow(open, workspace).catch((error: unknown) => {
        console.error('the personal folder could not be opened', error);
        return null;
      }));
    // The workspace's last writes may be to this folder.
    ending.addLast('the personal folder', async () => (await opened)?.stop(), SAVING_MS);
    // It costs as much as a workspace, which somebody who never had an account need not pay.
    const openIfFollowed = (): void => {
      if (secrets.current.cloudSession || existsSync(appFolder(start.personalRoot, REPLICA_DB))) void openOnce();
    };
    openIfFollowed();
    ending.add('the first sign-in to the personal folder', secrets.changed.on(openIfFollowed));
    const opening: PersonalFolderOpening = {
      get opened() {
        return opened ?? Promise.resolve(null);
      },
      open: openOnce,
    };
    if (cloud.binding()) void takeMemoryIn(workspace, opening.opened);
    return opening;
  },
  handlers: personalFolderHandlers,
});

async function follow(open: Open, workspace: Workspace): Promise<PersonalFolder> {
  const { engine, secrets, cloud } = workspace;
  const folder = await open(workspace);
  const signIn = (): void => {
    folder.signIn(secrets.current.cloudSession).catch((error: unknown) => {
      console.error('the personal folder could not follow the sign-in', error);
    });
  };
  // The sign-in may be another one than when the opening began.
  signIn();
  secrets.changed.on(signIn);
  folder.engine.events.on((event) => {
    if (event.type === 'cloud.activity') engine.events.emit(event);
    // Windows take it as a sign to ask for both folders, and show what it brings as the workspace's.
    if (event.type === 'cloud.status') engine.events.emit({ type: 'cloud.status', status: cloud.status() });
  });
  return folder;
}

export const personalFolder = personalFolderBy(({ start, person, secrets }) =>
  PersonalFolder.open({
    root: start.personalRoot,
    actor: person,
    device: start.device,
    session: secrets.current.cloudSession,
  }),
);

function personalFolderHandlers(workspace: Workspace) {
  const folder = async (): Promise<PersonalFolder> => {
    const there = await workspace.personalFolder.open();
    if (!there) throw new RpcError('Your own folder could not be opened.', NOT_AVAILABLE);
    return there;
  };
  return {
    'personal.status': async () => (await folder()).sync.status(),
    'personal.preview': () => inCloud(async () => (await folder()).preview()),
    'personal.connect': ({ choices }) => inCloud(async () => (await folder()).connect(choices)),
  } satisfies Partial<EngineHandlers>;
}

/** While the workspace is shared, what its agents remember is the person's own and goes with them. */
export async function takeMemoryIn(
  { engine, person, cloud }: Workspace,
  opened: PersonalFolderOpening['opened'],
): Promise<void> {
  // What the account already remembers should stand there first.
  await (await opened)?.sync.syncNow().catch(() => undefined);
  const followed = cloud.binding()?.workspaceId;
  if (followed) await moveAgentMemory(engine, person, followed).catch(logFailure);
}

/** The folder is about to be the person's alone again, and its agents go on with what they know. */
export async function bringMemoryBack({ engine, person }: Workspace, from: string): Promise<void> {
  await copyAgentMemory(engine, person, from).catch(logFailure);
}

const logFailure = (error: unknown): void => console.error('agent memory could not be placed', error);
