import { CommandErrorCode, newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { SQLInputValue } from 'node:sqlite';
import { type CommandKind, type CommandOf, ReplicaCommand, resourceIdOf, type StartedUpload } from './commands.ts';
import { now, type Tables } from './tables.ts';

const OUTBOX_VERSION = 1;

export interface QueuedCommand {
  /** Its place: lower numbers go first. */
  seq: number;
  command: ReplicaCommand;
  /** The cloud's refusal; such a command waits for the person. */
  code: CommandErrorCode | null;
  createdAt: string;
}

const queued = ({ sql }: Tables, where: string, ...values: SQLInputValue[]): QueuedCommand[] =>
  sql(`SELECT seq, body, refused_code, created_at FROM outbox ${where} ORDER BY seq`)
    .all(...values)
    .map(({ seq, body, refused_code, created_at }) => ({
      seq: Number(seq),
      command: ReplicaCommand.parse(JSON.parse(String(body))),
      code: CommandErrorCode.nullable().parse(refused_code),
      createdAt: String(created_at),
    }));

export function enqueue({ sql }: Tables, command: ReplicaCommand): number {
  const { lastInsertRowid } = sql(
    'INSERT INTO outbox (version, kind, resource_id, body, created_at) VALUES (?, ?, ?, ?, ?)',
  ).run(OUTBOX_VERSION, command.kind, resourceIdOf(command), JSON.stringify(command), now());
  return Number(lastInsertRowid);
}

/** What may go to the cloud now, in order. */
export const pending = (tables: Tables): QueuedCommand[] => queued(tables, 'WHERE refused_code IS NULL');
export const refused = (tables: Tables): QueuedCommand[] => queued(tables, 'WHERE refused_code IS NOT NULL');
/** The command at that place, while there is one. */
export const at = (tables: Tables, seq: number): QueuedCommand | null =>
  queued(tables, 'WHERE seq = ?', seq)[0] ?? null;
export const queuedFor = (tables: Tables, id: ResourceId): QueuedCommand[] =>
  queued(tables, 'WHERE resource_id = ?', id);

/** Whether such a command about the resource waits or was refused. */
export const isQueued = ({ sql }: Tables, id: ResourceId, ...kinds: CommandKind[]): boolean =>
  kinds.some((kind) => sql('SELECT 1 FROM outbox WHERE resource_id = ? AND kind = ?').get(id, kind) !== undefined);

export const createQueued = (tables: Tables, id: ResourceId): boolean => isQueued(tables, id, 'create');
export const moveQueued = (tables: Tables, id: ResourceId): boolean => isQueued(tables, id, 'rename', 'move');
export const restoreQueued = (tables: Tables, id: ResourceId): boolean => isQueued(tables, id, 'restore');
export const uploadQueued = (tables: Tables, id: ResourceId): boolean => isQueued(tables, id, 'upload');

export const rewrite = ({ sql }: Tables, seq: number, command: ReplicaCommand): void =>
  void sql('UPDATE outbox SET body = ? WHERE seq = ?').run(JSON.stringify(command), seq);

export const settle = ({ sql }: Tables, seq: number): void => void sql('DELETE FROM outbox WHERE seq = ?').run(seq);

export const refuse = ({ sql }: Tables, seq: number, code: CommandErrorCode): void =>
  void sql('UPDATE outbox SET refused_code = ? WHERE seq = ?').run(code, seq);

export const retry = ({ sql }: Tables, seq: number): void =>
  void sql('UPDATE outbox SET refused_code = NULL WHERE seq = ?').run(seq);

export const dropCommands = ({ sql }: Tables, id: ResourceId): void =>
  void sql('DELETE FROM outbox WHERE resource_id = ?').run(id);

const drop = ({ sql }: Tables, id: ResourceId, ...kinds: CommandKind[]): void => {
  for (const kind of kinds) sql('DELETE FROM outbox WHERE resource_id = ? AND kind = ?').run(id, kind);
};

/** The cloud has decided what becomes of the resource, so that what was asked about it here is moot. */
export const dropAsked = (tables: Tables, id: ResourceId): void => drop(tables, id, 'rename', 'move', 'delete');
export const dropUpload = (tables: Tables, id: ResourceId): void => drop(tables, id, 'upload');
export const dropDelete = (tables: Tables, id: ResourceId): void => drop(tables, id, 'delete');

/**
 * The same for what stood below a folder that the cloud deleted and came from inside it. What was moved into the folder
 * from elsewhere was not deleted there.
 */
export function dropAskedUnder(tables: Tables, folderId: ResourceId): void {
  const rows = tables
    .sql(
      `WITH RECURSIVE under (id, parent_id) AS (
         SELECT id, parent_id FROM resource WHERE parent_id = ?
         UNION SELECT resource.id, resource.parent_id FROM resource JOIN under ON resource.parent_id = under.id
       ) SELECT id, parent_id FROM under`,
    )
    .all(folderId);
  const origins = rows.map(({ id, parent_id }) => {
    const moved = queuedFor(tables, id as ResourceId).find(({ command }) => command.kind === 'move')?.command;
    return { id: id as ResourceId, origin: moved?.kind === 'move' ? moved.from : (parent_id as ResourceId) };
  });
  const inside = new Set([folderId]);
  for (let size = 0; size !== inside.size;) {
    size = inside.size;
    for (const { id, origin } of origins) if (inside.has(origin)) inside.add(id);
  }
  inside.delete(folderId);
  for (const id of inside) dropAsked(tables, id);
}

type Place = CommandOf<'rename' | 'move' | 'restore'>;
const isPlace = (command: ReplicaCommand): command is Place => ['rename', 'move', 'restore'].includes(command.kind);

/** The commands that give the resource another name or folder. */
export const places = (tables: Tables, id: ResourceId): QueuedCommand[] =>
  queuedFor(tables, id).filter(({ command }) => isPlace(command));

export const lastPlace = (tables: Tables, id: ResourceId, seq: number): boolean =>
  places(tables, id).at(-1)?.seq === seq;

/** Where the queued moves and renames leave the resource, refused ones included. */
export function queuedPlace(tables: Tables, id: ResourceId): { parentId?: ResourceId; name?: string } | null {
  const place: { parentId?: ResourceId; name?: string } = {};
  for (const { command } of queuedFor(tables, id)) {
    if (command.kind === 'move') place.parentId = command.request.parentId;
    if (command.kind !== 'move' && command.kind !== 'rename') continue;
    if (command.request.name !== undefined) place.name = command.request.name;
  }
  return Object.keys(place).length > 0 ? place : null;
}

/** The cloud may have carried it out already, and then refuses something else under the same id. */
export const named = (command: Place, name: string): ReplicaCommand =>
  ({ ...command, request: { ...command.request, commandId: newCommandId(), name } }) as Place;

/** The last command that places the resource asks for this name instead. */
export function placeUnder(tables: Tables, id: ResourceId, name: string): void {
  const last = places(tables, id).at(-1);
  if (!last || !isPlace(last.command)) return;
  rewrite(tables, last.seq, named(last.command, name));
  retry(tables, last.seq);
}

/** An accepted command settles the refused ones before it that asked for what it has replaced. */
export function dropSuperseded(tables: Tables, seq: number, acceptedCommand: ReplicaCommand): void {
  if (!isPlace(acceptedCommand)) return;
  const names = acceptedCommand.request.name !== undefined;
  const isMoot = (command: ReplicaCommand): boolean => {
    if (command.kind === 'rename') return names;
    if (command.kind !== 'move' || acceptedCommand.kind !== 'move') return false;
    return names || command.request.name === undefined;
  };
  for (const earlier of queuedFor(tables, acceptedCommand.resourceId)) {
    if (earlier.seq < seq && earlier.code !== null && isMoot(earlier.command)) settle(tables, earlier.seq);
  }
}

/** One upload at a time for each file: it takes the bytes as they are when it goes. */
export function queueUpload(tables: Tables, resourceId: ResourceId, expectedVersion: number): void {
  if (uploadQueued(tables, resourceId)) return;
  enqueue(tables, { kind: 'upload', resourceId, expectedVersion, started: null });
}

export const uploadStarted = (
  tables: Tables,
  seq: number,
  command: CommandOf<'upload'>,
  started: StartedUpload,
): void => rewrite(tables, seq, { ...command, started });

export function refusedCreate(tables: Tables, id: ResourceId): { seq: number; command: CommandOf<'create'> } | null {
  for (const { seq, command, code } of queuedFor(tables, id)) {
    if (command.kind === 'create' && code !== null) return { seq, command };
  }
  return null;
}

/**
 * The cloud has no such resource yet, so its later renames and moves become part of its create. With a change of its own
 * the create goes again. Answers whether there was one.
 */
export function reviseRefusedCreate(
  tables: Tables,
  id: ResourceId,
  change: { name: string; parentId: ResourceId } | null,
): boolean {
  const create = refusedCreate(tables, id);
  if (!create) return false;
  const { request } = create.command;
  const revised = { ...request, ...queuedPlace(tables, id), ...change, commandId: newCommandId() };
  rewrite(tables, create.seq, { ...create.command, request: revised });
  drop(tables, id, 'rename', 'move');
  if (change) retry(tables, create.seq);
  return true;
}

/** Moves the commands from one place up to another to the end, in their order. */
export function requeueBehind({ sql }: Tables, from: number, before: number): void {
  for (const { seq } of sql('SELECT seq FROM outbox WHERE seq >= ? AND seq < ? ORDER BY seq').all(from, before)) {
    sql(
      `INSERT INTO outbox (version, kind, resource_id, body, refused_code, created_at)
       SELECT version, kind, resource_id, body, refused_code, created_at FROM outbox WHERE seq = ?`,
    ).run(seq!);
    sql('DELETE FROM outbox WHERE seq = ?').run(seq!);
  }
}

/** A folder made here turns out to be the cloud's: what was put into it belongs there from now on. */
export function yieldFolder(tables: Tables, mine: ResourceId, theirs: ResourceId): void {
  const { sql } = tables;
  dropCommands(tables, mine);
  for (const { seq, command } of queued(tables, "WHERE kind IN ('create', 'move')")) {
    if (command.kind !== 'create' && command.kind !== 'move') continue;
    const isInside = command.request.parentId === mine;
    const cameFrom = command.kind === 'move' && command.from === mine;
    if (!isInside && !cameFrom) continue;
    const request = isInside ? { ...command.request, parentId: theirs } : command.request;
    rewrite(tables, seq, { ...command, request, ...(cameFrom && { from: theirs }) } as ReplicaCommand);
  }
  sql('UPDATE resource SET parent_id = ? WHERE parent_id = ?').run(theirs, mine);
  sql('DELETE FROM resource WHERE id = ?').run(mine);
}

export interface Queue {
  readonly count: number;
  /** The place of the newest, which no later one gets again. */
  readonly newest: number;
}

/** The commands that may go to the cloud now. */
export function queue({ sql }: Tables): Queue {
  const row = sql('SELECT count(*) AS count, max(seq) AS newest FROM outbox WHERE refused_code IS NULL').get();
  return { count: Number(row?.['count']), newest: Number(row?.['newest']) };
}

/** How much waits to be sent. A page made here counts by its create alone until that was accepted. */
export function pendingCount({ sql }: Tables): number {
  const row = sql(
    `SELECT (SELECT count(*) FROM outbox WHERE refused_code IS NULL)
       + (SELECT count(*) FROM thread_outbox)
       + (SELECT count(*) FROM resource WHERE text_waiting = 'send' AND metadata_revision > 0 AND deleted_at IS NULL
            AND path NOT IN (SELECT path FROM unsynced)) AS count`,
  ).get();
  return Number(row?.['count']);
}
