import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { DeviceHold, type ReplicaId } from '@corvelane/protocol/model/work/holds';
import type { Tables } from './tables.ts';

/** For each occurrence the digest of what the server last accepted from this folder. */
export const sentOccurrences = ({ sql }: Tables): Map<string, string> =>
  new Map(
    sql('SELECT occurrence_id, digest FROM sent_occurrence')
      .all()
      .map((row) => [String(row['occurrence_id']), String(row['digest'])]),
  );

export const occurrenceSent = ({ sql }: Tables, id: string, digest: string): void =>
  void sql('INSERT OR REPLACE INTO sent_occurrence (occurrence_id, digest) VALUES (?, ?)').run(id, digest);

/** The holds as the server last told them, for when it cannot be asked. */
export const lastHolds = ({ sql }: Tables): DeviceHold[] =>
  sql('SELECT hold FROM device_hold')
    .all()
    .map(({ hold }) => DeviceHold.parse(JSON.parse(String(hold))));

export function holdsRead({ sql }: Tables, holds: readonly DeviceHold[]): void {
  sql('DELETE FROM device_hold').run();
  for (const hold of holds) {
    sql('INSERT INTO device_hold (subject_id, hold) VALUES (?, ?)').run(hold.subjectId, JSON.stringify(hold));
  }
}

/** Runs whose conversation was pulled once they had ended. */
export const endedRunsPulled = ({ sql }: Tables): Set<string> =>
  new Set(
    sql('SELECT run_id FROM pulled_ended_run')
      .all()
      .map((row) => String(row['run_id'])),
  );

export function endedRunsWerePulled({ sql }: Tables, runIds: readonly string[]): void {
  for (const id of runIds) sql('INSERT OR IGNORE INTO pulled_ended_run (run_id) VALUES (?)').run(id);
}

/** A workspace that this folder has left, and whose server still has occurrences from here. */
interface OccurrenceTakeBack {
  workspaceId: WorkspaceId;
  replicaId: ReplicaId;
  userId: string;
}

export const occurrenceTakeBacks = ({ sql }: Tables): OccurrenceTakeBack[] =>
  sql('SELECT * FROM occurrence_take_back')
    .all()
    .map((row) => ({
      workspaceId: row['workspace_id'] as WorkspaceId,
      replicaId: String(row['replica_id']),
      userId: String(row['user_id']),
    }));

export const queueOccurrenceTakeBack = (
  { sql }: Tables,
  { workspaceId, replicaId, userId }: OccurrenceTakeBack,
): void =>
  void sql('INSERT OR IGNORE INTO occurrence_take_back (workspace_id, replica_id, user_id) VALUES (?, ?, ?)').run(
    workspaceId,
    replicaId,
    userId,
  );

export const occurrencesTakenBack = (
  { sql }: Tables,
  { workspaceId, replicaId }: Pick<OccurrenceTakeBack, 'workspaceId' | 'replicaId'>,
): void =>
  void sql('DELETE FROM occurrence_take_back WHERE workspace_id = ? AND replica_id = ?').run(workspaceId, replicaId);
