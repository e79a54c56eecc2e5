import type { DatabaseSync } from 'node:sqlite';
import type { Actor } from '@corvelane/protocol';
import type { Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import type { Emitter } from '@corvelane/storage';
import { isBusyOrFull } from '../db/migrations.ts';
import * as canvas from './canvas-writes.ts';
import { type ChangeGroup, ChangeGroups, type Conversation, type Stamp } from './change-groups.ts';
import { appliedNow, conversationOf, HistoryEntries, type HistoryEvent } from './entries.ts';
import * as proposals from './proposals.ts';
import * as readings from './readings.ts';

interface Note extends Conversation {
  intent: 'delete' | 'move';
  before: string;
  after: string;
  trashId?: string | undefined;
}

const DAY_MS = 86_400_000;

/** The history of every change made to a workspace, and the proposals that wait for review. */
export class Checkpoints {
  readonly events: Emitter<HistoryEvent>;
  readonly #entries: HistoryEntries;
  readonly #groups: ChangeGroups;

  readonly list = this.#on(readings.list);
  readonly recent = this.#on(readings.recent);
  readonly gists = this.#on(readings.gists);
  readonly lastRunOn = this.#on(readings.lastRunOn);
  readonly agentWrites = this.#on(readings.agentWrites);

  readonly propose = this.#on(proposals.propose);
  readonly updatePending = this.#on(proposals.updatePending);
  readonly takeShape = this.#on(proposals.takeShape);
  readonly setStatus = this.#on(proposals.setStatus);
  readonly setRefused = this.#on(proposals.setRefused);
  readonly setTrashId = this.#on(proposals.setTrashId);
  readonly pendingOn = this.#on(proposals.pendingOn);
  readonly withdrawPending = this.#on(proposals.withdrawPending);
  readonly pendingMadeHere = this.#on(proposals.pendingMadeHere);
  readonly madeHere = this.#on(proposals.madeHere);
  readonly unsent = this.#on(proposals.unsent);
  readonly markSent = this.#on(proposals.markSent);
  readonly holdsWrite = this.#on(proposals.holdsWrite);

  readonly recordCanvasWrite = this.#on(canvas.recordCanvasWrite);
  readonly finalizeCanvasWrite = this.#on(canvas.finalizeCanvasWrite);
  readonly discard = this.#on(canvas.discard);
  readonly unfinalized = this.#on(canvas.unfinalized);

  constructor(db: DatabaseSync, options: { idleMs?: number; maxMs?: number } = {}) {
    this.#entries = new HistoryEntries(db);
    this.events = this.#entries.events;
    this.#groups = new ChangeGroups({
      idleMs: options.idleMs ?? 3000,
      maxMs: options.maxMs ?? 60_000,
      due: (group) => this.#flushDue(group),
    });
  }

  get(id: string): Checkpoint | null {
    return this.#entries.get(id);
  }

  /** Adds an edit to the page's open group of this actor. */
  record(path: string, actor: Actor, before: string, after: string, runId?: string, stamp: Stamp = {}): void {
    this.#groups.add(path, actor, before, after, { ...conversationOf({ ...stamp, runId }), via: stamp.via });
  }

  /**
   * Closes the group; text that came back to where it began leaves no trace. While the database is locked or full the
   * group stays open, and is tried again: what it tells of stands in its file.
   */
  flush(path: string, actor: Actor, endedAt = new Date().toISOString()): Checkpoint | null {
    const group = this.#groups.take(path, actor);
    if (!group || group.before === group.after) return null;
    const { path: pagePath, startedAt, ...rest } = group;
    try {
      return this.#entries.add({
        ...rest,
        id: crypto.randomUUID(),
        pagePath,
        status: 'applied',
        intent: 'write',
        startedAt: endedAt < startedAt ? endedAt : startedAt,
        endedAt,
      });
    } catch (error) {
      if (!isBusyOrFull(error)) throw error;
      console.error(`the history of ${path} could not be written`, error);
      this.#groups.putBack(group);
      return null;
    }
  }

  flushAll(): void {
    for (const { path, actor } of this.#groups.all()) this.flush(path, actor);
  }

  #flushDue({ path, actor }: ChangeGroup): void {
    try {
      this.flush(path, actor);
    } catch (error) {
      console.error(`the history of ${path} could not be written`, error);
    }
  }

  /** A move or a delete: one entry at once. */
  note(path: string, actor: Actor, note: Note): Checkpoint {
    const { intent, before, after, trashId } = note;
    return this.#entries.add({ ...appliedNow(path, actor, note), intent, before, after, trashId });
  }

  /** History follows a moved page, up to the mark taken when the file left its path. */
  renamePage(from: string, to: string, upTo = this.latest()): void {
    this.#entries.run('UPDATE checkpoints SET page_path = ? WHERE page_path = ? AND rowid <= ?', to, from, upTo);
  }

  latest(): number {
    return Number(this.#entries.all('SELECT coalesce(max(rowid), 0) AS latest FROM checkpoints')[0]?.['latest']);
  }

  /** Forgets settled entries; a proposal is unfinished work, however old. */
  prune(olderThanDays: number): number {
    const cutOff = new Date(Date.now() - olderThanDays * DAY_MS).toISOString();
    return this.#entries.run("DELETE FROM checkpoints WHERE status <> 'pending' AND ended_at < ?", cutOff);
  }

  /** Takes in an entry of another device; whether it was new. */
  import(checkpoint: Checkpoint): boolean {
    const written = this.#entries.together(() => {
      const { pagePath, actor, endedAt, id, edit } = checkpoint;
      if (edit) proposals.dropServerVersion(this.#entries, pagePath, actor.id, endedAt, id);
      return this.#entries.insert(checkpoint, { ignoreKnown: true, received: true });
    });
    if (written) this.#entries.events.emit({ kind: 'created', checkpoint });
    return written > 0;
  }

  /** Has a function of another file work on this history. */
  #on<Args extends unknown[], Result>(work: (entries: HistoryEntries, ...args: Args) => Result) {
    return (...args: Args): Result => work(this.#entries, ...args);
  }
}
