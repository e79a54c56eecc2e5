/*
 * Turns plain functions that take the database tables as their first argument into one object
 * whose methods no longer need it. The functions are sorted into two tables, and that choice
 * decides how they run: a read is called directly, a write inside a transaction. Opening a
 * folder's database creates the shared tables once and binds every listed function to them.
 * Functions that call one another do so directly with those tables, so a write made of several
 * steps stays within the transaction of the method that was called.
 */
import type { DatabaseSync } from 'node:sqlite';
import { statementsOf } from '../../db/statements.ts';
import { transaction } from '../../db/transaction.ts';
import * as binding from './binding.ts';
import * as gaveWay from './gave-way.ts';
import * as outbox from './outbox.ts';
import { openReplicaDb } from './replica-db.ts';
import * as resources from './resources.ts';
import * as scheduledWork from './scheduled-work.ts';
import type { Tables } from './tables.ts';
import * as threadOutbox from './thread-outbox.ts';
import * as unsynced from './unsynced.ts';

/**
 * The never[] lets functions with any further parameters fit, because each parameter type accepts
 * never. It also means that calls through this type are unchecked; the exact signatures come from
 * Bound.
 */
type OnTables = Record<string, (tables: Tables, ...rest: never[]) => unknown>;
/**
 * Drops the tables from each signature and keeps the rest, so gaveWayOf(tables, takenId) becomes
 * gaveWayOf(takenId).
 */
type Bound<Operations extends OnTables> = {
  readonly [Name in keyof Operations]: Operations[Name] extends (tables: Tables, ...rest: infer Rest) => infer Result
    ? (...rest: Rest) => Result
    : never;
};

/**
 * These run without a transaction of their own, so a function that changes rows does not belong
 * here. With satisfies the table is checked while each function keeps its exact type, which Bound
 * needs.
 */
const reads = {
  binding: binding.binding,
  threadsSyncedAt: binding.threadsSyncedAt,

  resources: resources.resources,
  resource: resources.resource,
  live: resources.live,
  heldAs: resources.heldAs,
  heldFiles: resources.heldFiles,
  livePaths: resources.livePaths,
  trashed: resources.trashed,
  liveBelow: resources.liveBelow,
  children: resources.children,
  childNames: resources.childNames,
  waitingTexts: resources.waitingTexts,
  unfetched: resources.unfetched,
  unheld: resources.unheld,
  wanted: resources.wanted,

  pending: outbox.pending,
  refused: outbox.refused,
  queued: outbox.at,
  queuedFor: outbox.queuedFor,
  createQueued: outbox.createQueued,
  moveQueued: outbox.moveQueued,
  restoreQueued: outbox.restoreQueued,
  uploadQueued: outbox.uploadQueued,
  isQueued: outbox.isQueued,
  places: outbox.places,
  lastPlace: outbox.lastPlace,
  queuedPlace: outbox.queuedPlace,
  refusedCreate: outbox.refusedCreate,
  queue: outbox.queue,
  pendingCount: outbox.pendingCount,

  gaveWay: gaveWay.gaveWay,
  gaveWayOf: gaveWay.gaveWayOf,
  firstOf: gaveWay.firstOf,
  waitsForGaveWay: gaveWay.waitsForGaveWay,

  unsynced: unsynced.unsynced,
  unsyncedFor: unsynced.unsyncedFor,

  pendingThreadWrites: threadOutbox.pendingThreadWrites,
  nextThreadWrite: threadOutbox.nextThreadWrite,
  threadWritesWaiting: threadOutbox.threadWritesWaiting,
  threadRevision: threadOutbox.threadRevision,
  unreadThreads: threadOutbox.unreadThreads,

  sentOccurrences: scheduledWork.sentOccurrences,
  lastHolds: scheduledWork.lastHolds,
  endedRunsPulled: scheduledWork.endedRunsPulled,
  occurrenceTakeBacks: scheduledWork.occurrenceTakeBacks,
} satisfies OnTables;

/**
 * A function that changes rows in several steps has to be listed here: requeueBehind copies each
 * command and then deletes the original, and a failure in between would otherwise leave that
 * command queued twice. No name may also stand among the reads, since both end up as methods of
 * one object.
 */
const writes = {
  bind: binding.bind,
  unbind: binding.unbind,
  advance: binding.advance,
  followFrom: binding.followFrom,
  doubt: binding.doubt,
  setName: binding.setName,
  setPaused: binding.setPaused,
  setSelection: binding.setSelection,
  synced: binding.synced,
  limits: binding.limits,
  setRelay: binding.setRelay,
  setThreadsSyncedAt: binding.setThreadsSyncedAt,

  place: resources.place,
  placeTrashed: resources.placeTrashed,
  accepted: resources.accepted,
  holdVersion: resources.holdVersion,
  recordHead: resources.recordHead,
  wantVersion: resources.wantVersion,
  textWaits: resources.textWaits,
  textSettled: resources.textSettled,
  historyFetched: resources.historyFetched,
  forgetHeld: resources.forgetHeld,
  holdLocal: resources.holdLocal,
  holdEdited: resources.holdEdited,
  dropLocalOf: resources.dropLocalOf,
  dropLocal: resources.dropLocal,
  markDeleted: resources.markDeleted,
  remove: resources.remove,
  forget: resources.forget,

  enqueue: outbox.enqueue,
  rewrite: outbox.rewrite,
  settle: outbox.settle,
  refuse: outbox.refuse,
  retry: outbox.retry,
  dropCommands: outbox.dropCommands,
  dropAsked: outbox.dropAsked,
  dropAskedUnder: outbox.dropAskedUnder,
  dropUpload: outbox.dropUpload,
  dropDelete: outbox.dropDelete,
  dropSuperseded: outbox.dropSuperseded,
  placeUnder: outbox.placeUnder,
  queueUpload: outbox.queueUpload,
  uploadStarted: outbox.uploadStarted,
  reviseRefusedCreate: outbox.reviseRefusedCreate,
  requeueBehind: outbox.requeueBehind,
  yieldFolder: outbox.yieldFolder,

  giveWay: gaveWay.giveWay,
  gaveWayChanged: gaveWay.gaveWayChanged,
  dropGaveWay: gaveWay.dropGaveWay,
  asksInstead: gaveWay.asksInstead,

  markUnsynced: unsynced.markUnsynced,
  clearUnsynced: unsynced.clearUnsynced,
  clearUnsyncedFor: unsynced.clearUnsyncedFor,
  clearNameMark: unsynced.clearNameMark,

  enqueueThreadWrite: threadOutbox.enqueueThreadWrite,
  settleThreadWrite: threadOutbox.settleThreadWrite,
  dropThreadWrites: threadOutbox.dropThreadWrites,
  setThreadUnread: threadOutbox.setThreadUnread,
  setThreadRevision: threadOutbox.setThreadRevision,

  occurrenceSent: scheduledWork.occurrenceSent,
  holdsRead: scheduledWork.holdsRead,
  endedRunsWerePulled: scheduledWork.endedRunsWerePulled,
  queueOccurrenceTakeBack: scheduledWork.queueOccurrenceTakeBack,
  occurrencesTakenBack: scheduledWork.occurrencesTakenBack,
} satisfies OnTables;

/**
 * What a folder knows of the cloud workspace it follows: which resource stands where, what this device holds of it, and
 * what it owes the cloud. The files stay the truth for content. Each write is stored as a whole or not at all.
 */
export type ReplicaRegistry = Bound<typeof reads> &
  Bound<typeof writes> & {
    /** Stores several writes as one. */
    together<T>(work: () => T): T;
    close(): void;
  };

/**
 * Shares its name with the type, so one import serves both for opening a registry and for typing
 * it.
 */
export const ReplicaRegistry = {
  open(root: string): ReplicaRegistry {
    // May throw, for example when a newer application wrote the database; the caller then gets no
    // registry and has nothing to close.
    const db = openReplicaDb(root);
    return over(db);
  },
};

function over(db: DatabaseSync): ReplicaRegistry {
  // One set of tables serves all methods, so they share a single connection, and a read made
  // inside together sees the writes before it.
  const tables: Tables = { db, sql: statementsOf(db) };
  // Wraps each function under its own name. The runner passed in is the only difference between
  // reads and writes.
  const bound = (operations: OnTables, run: (work: () => unknown) => unknown) =>
    Object.entries(operations).map(([name, operation]) => [
      name,
      (...rest: never[]) => run(() => operation(tables, ...rest)),
    ]);
  // Writes are spread after reads and would silently win if a name stood in both. The cast is
  // needed because Object.fromEntries loses the names and signatures.
  return {
    ...Object.fromEntries([...bound(reads, (work) => work()), ...bound(writes, (work) => transaction(db, work))]),
    // Writes called in the work start a transaction while this one is open, so the helper has to
    // cope with nesting.
    together: (work) => transaction(db, work),
    close: () => db.close(),
  } as ReplicaRegistry;
}
