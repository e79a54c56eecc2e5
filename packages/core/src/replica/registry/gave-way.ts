import { CommandId, ResourceId } from '@corvelane/protocol/model/vocabulary';
import { record, z } from '@corvelane/protocol/util/schema';
import { named, queuedFor, retry, rewrite } from './outbox.ts';
import type { Tables } from './tables.ts';

const GaveWay = record({
  /** In the trash here, with no delete sent. */
  takenId: ResourceId,
  /** Has its name now. */
  movedId: ResourceId,
  /** Those that took the name. */
  commands: z.string().transform((json) => z.array(CommandId).parse(JSON.parse(json))),
  /** Whether the cloud changed the taken one meanwhile. */
  changed: z.int().transform(Boolean),
});
/** A name that changed hands while the application was closed, before it is known what the cloud did to its owner. */
export type GaveWay = z.infer<typeof GaveWay>;

const SELECT = 'SELECT taken_id AS takenId, moved_id AS movedId, commands, changed FROM gave_way';

export const gaveWay = ({ sql }: Tables): GaveWay[] =>
  sql(SELECT)
    .all()
    .map((row) => GaveWay.parse(row));

export function gaveWayOf({ sql }: Tables, takenId: ResourceId): GaveWay | null {
  const row = sql(`${SELECT} WHERE taken_id = ?`).get(takenId);
  return row ? GaveWay.parse(row) : null;
}

export const giveWay = ({ sql }: Tables, { takenId, movedId, commands }: Omit<GaveWay, 'changed'>): void =>
  void sql('INSERT OR REPLACE INTO gave_way (taken_id, moved_id, commands) VALUES (?, ?, ?)').run(
    takenId,
    movedId,
    JSON.stringify(commands),
  );

export const gaveWayChanged = ({ sql }: Tables, takenId: ResourceId): void =>
  void sql('UPDATE gave_way SET changed = 1 WHERE taken_id = ?').run(takenId);

export const dropGaveWay = ({ sql }: Tables, takenId: ResourceId): void =>
  void sql('DELETE FROM gave_way WHERE taken_id = ?').run(takenId);

const namers = (tables: Tables, { movedId, commands }: GaveWay) =>
  queuedFor(tables, movedId).filter(
    ({ command }) => command.kind !== 'upload' && commands.includes(command.request.commandId),
  );

/** The place of the first command that takes the name, while one is queued. */
export const firstOf = (tables: Tables, gave: GaveWay): number | null => namers(tables, gave)[0]?.seq ?? null;

/** Whether a command comes after one that takes a name whose owner's fate is not known yet. */
export const waitsForGaveWay = (tables: Tables, id: ResourceId, seq: number): boolean =>
  gaveWay(tables).some((gave) => {
    const first = gave.movedId === id ? firstOf(tables, gave) : null;
    return first !== null && first <= seq;
  });

/** The commands that took the name ask for another one, each at its place. */
export function asksInstead(tables: Tables, gave: GaveWay, name: string): void {
  for (const { seq, command } of namers(tables, gave)) {
    if (command.kind !== 'rename' && command.kind !== 'move') continue;
    rewrite(tables, seq, named(command, name));
    retry(tables, seq);
  }
}
