/*
 * Answers the page's cloud requests for workspaces and provider keys. The session is read when a
 * request needs it and is not held here between requests; without one, the workspace list and
 * changes throw, while opening and the key channels answer with a value. Renaming and deleting
 * share one wrapper that turns failures into a problem, and the key channels share another that
 * turns them into a code. Opening a workspace goes further than the account: it prepares a local
 * copy and then moves the shell to it.
 */
import type { CommandErrorCode } from '@corvelane/protocol/model/cloud/cloud-resources';
import { CloudRefused, providerKeyRefusal, SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { cloudProviderKeysApi, cloudWorkspacesApi } from '@corvelane/storage/cloud/account-api';
import type { CloudChangeProblem } from '@corvelane/shared/bridge/workspaces';
import { cloudFailureKind } from '@corvelane/storage/cloud/failures';
import { handleIpc } from '../ipc/handle-ipc.ts';
import { readSecret } from '../secrets/provider-keys.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { openCloudWorkspace } from '../workspace/cloud-workspace.ts';
import { deviceWorkspaces, placeOnDevice } from '../workspace/device-workspaces.ts';
import { switchWorkspace } from '../workspace/open-workspace.ts';
import { accountProblem } from './account-problem.ts';

/** Most starts do without it. */
const accountApi = () => import('@corvelane/storage/cloud/account-api');

/** What the account holds beside the person's settings: workspaces, and keys for runs in the cloud. */
export function cloudPart(shell: Shell): ShellPart {
  const { account, personalRoot, pointer, vault, workspace } = shell;
  type Workspaces = ReturnType<typeof cloudWorkspacesApi>;
  type Keys = ReturnType<typeof cloudProviderKeysApi>;

  // Throws instead of answering null, so that a missing session takes the same way through the
  // callers as a failed request.
  async function cloudWorkspaces(): Promise<Workspaces> {
    const session = account.cloudSession();
    if (!session) throw new SessionRefused();
    return (await accountApi()).cloudWorkspacesApi(session);
  }

  // Null means the change was made. A refusal with a code keeps that code, and any other failure
  // is reduced to its kind. The session is fetched inside the try, so being signed out comes back
  // as a value too.
  async function cloudWorkspaceChange(
    change: (workspaces: Workspaces) => Promise<void>,
  ): Promise<CloudChangeProblem | null> {
    try {
      await change(await cloudWorkspaces());
      return null;
    } catch (error) {
      return refusalOf(error) ?? { failed: cloudFailureKind(error) };
    }
  }

  /** Whatever goes wrong, the page gets a code and no error. */
  async function keyToCloud<Answer>(operation: (keys: Keys) => Promise<Answer>): Promise<Answer | { refused: string }> {
    const session = account.cloudSession();
    if (!session) return { refused: 'signed_out' };
    try {
      // The await matters: a bare return would let a rejected operation leave past this catch, and
      // the page would get an error instead of a code.
      return await operation((await accountApi()).cloudProviderKeysApi(session));
    } catch (error) {
      return { refused: error instanceof SessionRefused ? 'signed_out' : providerKeyRefusal(error) };
    }
  }

  return {
    channels(wire) {
      handleIpc(wire, 'cloud.workspaces', async () => {
        const { workspaces } = await (await cloudWorkspaces()).list();
        // A pointer without recent workspaces counts as an empty list.
        return placeOnDevice(workspaces, deviceWorkspaces(pointer.read().recentWorkspaces ?? [], workspace.path));
      });
      handleIpc(wire, 'cloud.createWorkspace', async (name) => {
        try {
          return { workspaceId: await (await cloudWorkspaces()).create(name) };
        } catch (error) {
          const refusal = refusalOf(error);
          if (refusal) return refusal;
          // A refusal with a code is an answer that the page can act on. The rest is thrown with a
          // readable sentence, and the first error stays attached as its cause.
          throw new Error(accountProblem(error), { cause: error });
        }
      });
      handleIpc(wire, 'cloud.renameWorkspace', (id, name) => cloudWorkspaceChange((all) => all.rename(id, name)));
      handleIpc(wire, 'cloud.deleteWorkspace', (id) => cloudWorkspaceChange((all) => all.delete(id)));
      handleIpc(wire, 'cloud.openWorkspace', async (id, name, { window }) => {
        const session = account.cloudSession();
        if (!session) return { error: 'Sign in first.' };
        // Import and download are wrapped in a function, so they start only when
        // openCloudWorkspace calls it, with the session that was checked above.
        const prepare = async () => (await import('../workspace/follow-cloud.ts')).followCloud(session, id);
        try {
          const opened = await openCloudWorkspace(name, { personalRoot, prepare, over: window });
          // Not awaited: the page gets its answer without waiting for the switch. An answer
          // without a path switches nothing.
          if (opened && 'path' in opened) void switchWorkspace(shell, opened.path);
          return opened;
        } catch (error) {
          return { error: accountProblem(error) };
        }
      });

      handleIpc(wire, 'cloud.providerKeys', () => keyToCloud(async (keys) => ({ keys: await keys.list() })));
      handleIpc(wire, 'cloud.setProviderKey', (provider, key) =>
        keyToCloud(async (keys) => ({ key: await keys.put(provider, key) })),
      );
      handleIpc(wire, 'cloud.sendProviderKey', async (provider) => {
        // The page names only the provider; the key itself is read from this device's vault.
        const { key } = readSecret(vault, provider);
        // Comes before the look at the session, so a person who is signed out and has no key here
        // gets 'no_device_key', not 'signed_out'.
        if (key === null) return { refused: 'no_device_key' };
        return keyToCloud(async (keys) => ({ key: await keys.put(provider, key) }));
      });
      handleIpc(wire, 'cloud.removeProviderKey', (provider) =>
        keyToCloud(async (keys) => {
          await keys.remove(provider);
          return { removed: true as const };
        }),
      );
    },
  };
}

/**
 * A CloudRefused without a code gives null as well, which leaves it to the caller's handling of
 * general failures.
 */
const refusalOf = (error: unknown): { refused: CommandErrorCode } | null =>
  error instanceof CloudRefused && error.code ? { refused: error.code } : null;
