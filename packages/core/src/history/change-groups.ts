import type { Actor } from '@corvelane/protocol';

/** Where a change was made: in which turn of which conversation, and by which call of a tool. */
export interface Conversation {
  runId?: string | undefined;
  threadId?: string | undefined;
  toolCallId?: string | undefined;
}

export interface Stamp extends Conversation {
  /** Who drove the actor. */
  via?: string | undefined;
}

export interface ChangeGroup extends Stamp {
  path: string;
  actor: Actor;
  before: string;
  after: string;
  startedAt: string;
}

interface OpenGroup {
  group: ChangeGroup;
  idle: NodeJS.Timeout;
  hard: NodeJS.Timeout;
}

/**
 * Edits of one actor on one page that follow each other closely. A group is due when nothing came for `idleMs`, and at
 * the latest `maxMs` after its first change.
 */
export class ChangeGroups {
  readonly #open = new Map<string, OpenGroup>();
  readonly #idleMs: number;
  readonly #maxMs: number;
  readonly #due: (group: ChangeGroup) => void;

  constructor(options: { idleMs: number; maxMs: number; due: (group: ChangeGroup) => void }) {
    this.#idleMs = options.idleMs;
    this.#maxMs = options.maxMs;
    this.#due = options.due;
  }

  /** A later change never revises who is credited, or for what: the group keeps what its first change said. */
  add(path: string, actor: Actor, before: string, after: string, stamp: Stamp): void {
    const key = keyOf(path, actor);
    const open = this.#open.get(key);
    if (open) {
      open.group.after = after;
      open.idle.refresh();
      return;
    }
    this.putBack({ ...stamp, path, actor, before, after, startedAt: new Date().toISOString() });
  }

  take(path: string, actor: Actor): ChangeGroup | null {
    const key = keyOf(path, actor);
    const open = this.#open.get(key);
    if (!open) return null;
    this.#open.delete(key);
    clearTimeout(open.idle);
    clearTimeout(open.hard);
    return open.group;
  }

  /** Opens a group again that could not be recorded. */
  putBack(group: ChangeGroup): void {
    const due = (): void => this.#due(group);
    const [idle, hard] = [setTimeout(due, this.#idleMs), setTimeout(due, this.#maxMs)];
    this.#open.set(keyOf(group.path, group.actor), { group, idle, hard });
  }

  all(): ChangeGroup[] {
    return [...this.#open.values()].map((open) => open.group);
  }
}

const keyOf = (path: string, actor: Actor): string => `${path}\0${actor.kind}:${actor.id}`;
