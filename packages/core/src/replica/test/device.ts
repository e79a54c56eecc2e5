// A folder on one device that follows a workspace of the stand-in cloud.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Actor } from '@corvelane/protocol';
import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import { cloudWorkspaceClient } from '@corvelane/storage/cloud/workspace-client';
import type { Account, CloudWorkspace, StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { Engine } from '../../engine/engine.ts';
import { watchWorkspace } from '../../watcher/watch-workspace.ts';
import { bindingOf } from '../registry/binding.ts';
import { ReplicaRegistry } from '../registry/registry.ts';
import { Replica } from '../replica.ts';

export interface Device {
  readonly root: string;
  readonly actor: Actor;
  readonly engine: Engine;
  readonly registry: ReplicaRegistry;
  readonly replica: Replica;
  /** What the person could read about sync since the last start. */
  readonly activity: CloudActivityEntry[];
  round(): Promise<void>;
  /** Ends the application, and starts it anew. `meanwhile` happens while it is closed. */
  restart(meanwhile?: () => unknown): Promise<void>;
  /** Folders as null, pages and files as their text, by path; those of the team under "team:". */
  contents(): Promise<Record<string, string | null>>;
  /** What is left to do once the application was killed. */
  abandon(): Promise<void>;
  end(): Promise<void>;
}

export async function openDevice(
  cloud: StandInCloud,
  workspace: Pick<CloudWorkspace, 'id'>,
  {
    person = cloud.mara,
    root = mkdtempSync(join(tmpdir(), 'device-')),
    isWatched = false,
  }: {
    person?: Account;
    root?: string;
    /** Whether the application hears at once of what other programs do in the folder. */
    isWatched?: boolean;
  } = {},
): Promise<Device> {
  const actor: Actor = { kind: 'user', id: person.id, displayName: person.name };
  const credential = { api: cloud.address, cookie: person.cookie };
  const client = cloudWorkspaceClient(credential);
  const registry = ReplicaRegistry.open(root);
  if (!registry.binding()) {
    registry.bind(bindingOf(await client.manifest(workspace.id), { userId: person.id, name: 'Studio' }));
  }
  registry.close();

  const start = async () => {
    const opened = await Engine.open(root, {
      userActor: actor,
      device: root,
      renderDebounceMs: 20,
      checkpointIdleMs: 20,
    });
    await opened.resumeInterruptedMoves();
    const tables = ReplicaRegistry.open(root);
    const replica = new Replica({ engine: opened, registry: tables, client, credential, syncTimeoutMs: 10_000 });
    const activity: CloudActivityEntry[] = [];
    replica.state.activity.on((entry) => activity.push(entry));
    const watch = isWatched ? await watchWorkspace(opened, { debounceMs: 20 }) : null;
    return { engine: opened, registry: tables, replica, activity, watch };
  };
  const stop = async ({ engine, replica, registry: tables, watch }: Awaited<ReturnType<typeof start>>) => {
    await watch?.stop();
    await replica.dispose();
    tables.close();
    await engine.shutdown();
  };

  const device = {
    root,
    actor,
    ...(await start()),
    round: () => device.replica.reconcile(),
    async restart(meanwhile?: () => unknown) {
      await stop(device);
      await meanwhile?.();
      Object.assign(device, await start());
    },
    async contents() {
      const { disk } = device.engine.files;
      const entries = (await Promise.all(disk.ownSchemes.map((scheme) => disk.walk(scheme)))).flat();
      const read = async ({ path, kind }: (typeof entries)[number]): Promise<[string, string | null]> => [
        path,
        kind === 'directory' ? null : await disk.read(path),
      ];
      return Object.fromEntries(await Promise.all(entries.map(read)));
    },
    async abandon() {
      await stop(device).catch(() => undefined);
    },
    async end() {
      await stop(device);
      rmSync(root, { recursive: true, force: true });
    },
  };
  return device;
}
