import { randomUUID } from 'node:crypto';
import { SyncCursor, type WorkspaceManifest } from '@corvelane/protocol/model/cloud/cloud-feed';
import { SYNC_EVERYTHING, SyncSelection } from '@corvelane/protocol/model/cloud/cloud-sync';
import { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { record, z } from '@corvelane/protocol/util/schema';
import type { Tables } from './tables.ts';

const Binding = record({
  workspaceId: WorkspaceId,
  userId: z.string(),
  /** Names this copy of the workspace to the cloud. */
  replicaId: z.string(),
  name: z.string(),
  relayUrl: z.string(),
  /** How far the change feed has been followed. Null: the next pull reads the whole workspace. */
  cursor: SyncCursor.nullable(),
  paused: z.int().transform(Boolean),
  syncedAt: z.string().nullable(),
  maxFileBytes: z.int().nullable(),
  selection: z
    .string()
    .nullable()
    .transform((json): SyncSelection => (json === null ? SYNC_EVERYTHING : SyncSelection.parse(JSON.parse(json)))),
});
/** Which cloud workspace the folder follows, for whom, and how far. */
export type Binding = z.infer<typeof Binding>;
type NewBinding = Pick<Binding, 'workspaceId' | 'userId' | 'name' | 'relayUrl' | 'maxFileBytes'>;

const COLUMNS = `workspace_id AS workspaceId, user_id AS userId, replica_id AS replicaId, name, relay_url AS relayUrl,
  cursor, paused, synced_at AS syncedAt, max_file_bytes AS maxFileBytes, selection`;

/** Everything that was true of one workspace only. */
const OF_ONE_WORKSPACE = [
  'outbox',
  'thread_outbox',
  'thread_revision',
  'sent_occurrence',
  'device_hold',
  'pulled_ended_run',
  'resource',
  'unsynced',
  'gave_way',
  'binding',
] as const;

export function binding({ sql }: Tables): Binding | null {
  const row = sql(`SELECT ${COLUMNS} FROM binding`).get();
  return row ? Binding.parse(row) : null;
}

export const bindingOf = (
  { workspaceId, relayUrl, storage }: WorkspaceManifest,
  { userId, name }: Pick<Binding, 'userId' | 'name'>,
): NewBinding => ({ workspaceId, userId, name, relayUrl, maxFileBytes: storage.maxFileBytes });

export function bind(tables: Tables, { workspaceId, userId, name, relayUrl, maxFileBytes }: NewBinding): Binding {
  if (binding(tables)) throw new Error('this folder is already bound to a cloud workspace');
  // What another workspace left behind would be taken for deleted in this one.
  unbind(tables);
  tables
    .sql(
      `INSERT INTO binding (only, workspace_id, user_id, replica_id, name, relay_url, max_file_bytes)
       VALUES (1, ?, ?, ?, ?, ?, ?)`,
    )
    .run(workspaceId, userId, randomUUID(), name, relayUrl, maxFileBytes);
  return binding(tables)!;
}

/** Files stay as they are, and so do the occurrences that are still to be taken back. */
export function unbind({ sql }: Tables): void {
  for (const table of OF_ONE_WORKSPACE) sql(`DELETE FROM ${table}`).run();
}

/** Moves on from the position that was read, unless somebody asked for the whole workspace meanwhile. */
export const advance = ({ sql }: Tables, from: SyncCursor, to: SyncCursor): void =>
  void sql('UPDATE binding SET cursor = ? WHERE cursor = ?').run(to, from);

/** The whole workspace was taken in as it stood at the cursor. */
export const followFrom = ({ sql }: Tables, cursor: SyncCursor): void =>
  void sql('UPDATE binding SET cursor = ?').run(cursor);

/** Something cannot be told from the change feed alone: the next pull reads the whole workspace. */
export const doubt = ({ sql }: Tables): void => void sql('UPDATE binding SET cursor = NULL').run();

export const setName = ({ sql }: Tables, name: string): void => void sql('UPDATE binding SET name = ?').run(name);

export const setPaused = ({ sql }: Tables, paused: boolean): void =>
  void sql('UPDATE binding SET paused = ?').run(paused ? 1 : 0);

/** What was kept out is in no feed page that this device will read again. */
export const setSelection = ({ sql }: Tables, selection: SyncSelection): void =>
  void sql('UPDATE binding SET selection = ?, cursor = NULL').run(JSON.stringify(selection));

export const synced = ({ sql }: Tables, at: string): void => void sql('UPDATE binding SET synced_at = ?').run(at);

export const limits = ({ sql }: Tables, maxFileBytes: number | null): void =>
  void sql('UPDATE binding SET max_file_bytes = ?').run(maxFileBytes);

/** The cloud may serve live documents from a new address. */
export const setRelay = ({ sql }: Tables, relayUrl: string): void =>
  void sql('UPDATE binding SET relay_url = ?').run(relayUrl);

export function threadsSyncedAt({ sql }: Tables): string | null {
  const at = sql('SELECT threads_synced_at AS at FROM binding').get()?.['at'];
  return typeof at === 'string' ? at : null;
}

export const setThreadsSyncedAt = ({ sql }: Tables, at: string): void =>
  void sql('UPDATE binding SET threads_synced_at = ?').run(at);
