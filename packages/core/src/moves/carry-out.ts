import { type Actor, isDocumentPath, isMachineryPath, isUnderFolder, type MoveResult } from '@corvelane/protocol';
import { raisePageEvent, treeChanged } from '../engine/announce.ts';
import { lockPaths } from '../engine/locks.ts';
import { ingestDelete, ingestExternalChange } from '../engine/outside/outside-changes.ts';
import { carry } from '../engine/pages/adrift.ts';
import type { EngineState } from '../engine/state.ts';
import { fileAt } from '../engine/writing/disk-text.ts';
import type { Conversation } from '../history/change-groups.ts';
import { type Moved, type PathMap, repairLinks } from './link-repairs.ts';
import { assertFree, type Ends } from './names.ts';

export interface MoveOptions extends Conversation {
  /** True: the move waits for the person's review. */
  propose?: boolean | undefined;
  /** "keep": another device made the move, and sends the links that it rewrote and the folder's page that it renamed. */
  links?: 'keep';
  /** "none": the caller's own entry is the history of this move. */
  history?: 'none';
  /** The new name is one that was there before. */
  keepsName?: boolean;
}

/** A move as somebody asks for it. */
export interface Move extends Ends {
  readonly actor: Actor;
  readonly options: MoveOptions;
}

/** All that goes along. */
interface Moving extends Moved {
  /** The page that a folder shows as its own follows the folder's name: where it came to lie, and its new name. */
  folderPage?: { carried: string; named: string } | undefined;
}

export type MoveAnswer = MoveResult & { checkpointId: string };

/** `work` moves the files themselves. */
export async function carryOut(
  engine: EngineState,
  move: Move,
  moving: Moving,
  work: () => Promise<void>,
): Promise<MoveAnswer> {
  const { from, to, actor, options } = move;
  const { planId, prePaths } = await relocate(engine, move, moving, work);
  try {
    for (const [old, now] of moving.fileMoves) {
      if (!moving.moves.has(old)) await followFile(engine, old, now);
    }
    const hasLinks = options.links !== 'keep';
    if (planId !== null && !hasLinks) await engine.movePlans.finish(planId);
    return { ...(await applyMoves(engine, hasLinks ? planId : null, moving, prePaths, actor)), checkpointId: '' };
  } finally {
    engine.operations.emit({ kind: 'moved', from, to });
  }
}

/** What only documents carry along is settled at both ends on its own when a file is none, or changes its type. */
async function followFile(engine: EngineState, from: string, to: string): Promise<void> {
  engine.historyUpdates.add(`the new name of ${from}`, () => engine.checkpoints.renamePage(from, to));
  if (!isMachineryPath(to)) engine.own.renames.add(to);
  if (isDocumentPath(from)) await ingestDelete(engine, from, null);
  if (isDocumentPath(to)) await ingestExternalChange(engine, to, 'create');
}

/** Moves the files and all that belongs to them, with every path locked and the whole move noted beforehand. */
function relocate(
  engine: EngineState,
  { from, to, actor, options }: Move,
  { moves, fileMoves, folderPage }: Moving,
  work: () => Promise<void>,
): Promise<{ planId: string | null; prePaths: string[] }> {
  return lockPaths(engine, [...fileMoves.keys(), ...fileMoves.values()], async () => {
    const prePaths = engine.index.allDocumentPaths();
    const { links, threadId, toolCallId } = options;
    const plan = { version: 1 as const, moves: [...moves], fileMoves: [...fileMoves], prePaths, actor };
    const planId = fileMoves.size > 0 ? await engine.movePlans.write({ ...plan, ...(links && { links }) }) : null;
    try {
      // Somebody may have taken the new name since it was asked for.
      await assertFree(engine, { from, to });
      await work();
    } catch (error) {
      if (planId !== null) await engine.movePlans.finish(planId);
      throw error;
    }
    for (const [old, now] of fileMoves) {
      if (isMachineryPath(now)) continue;
      engine.own.deletes.add(old);
      engine.own.renames.add(now);
    }
    for (const [old, now] of withOpenPages(engine, from, to, moves)) await carry(engine, old, now);
    engine.events.emit({ type: 'path.moved', from, to });
    if (folderPage) engine.events.emit({ type: 'path.moved', from: folderPage.carried, to: folderPage.named });
    if (options.history !== 'none') {
      for (const [old, now] of fileMoves) {
        engine.historyUpdates.add(`the move of ${old}`, () =>
          engine.checkpoints.note(now, actor, { intent: 'move', before: old, after: now, threadId, toolCallId }),
        );
      }
    }
    return { planId, prePaths };
  });
}

/** Pages that are open below the old name move along, also those without a file. */
function withOpenPages({ pages }: EngineState, from: string, to: string, moves: PathMap): PathMap {
  const all = new Map(moves);
  for (const path of [...pages.at.keys(), ...pages.adrift.keys()]) {
    if (!all.has(path) && isUnderFolder(from, path)) all.set(path, to + path.slice(from.length));
  }
  return all;
}

async function applyMoves(
  engine: EngineState,
  planId: string | null,
  moving: Moving,
  prePaths: readonly string[],
  actor: Actor,
): Promise<MoveResult> {
  const { fileMoves } = moving;
  if (fileMoves.size === 0) {
    treeChanged(engine);
    return { rewrittenLinks: 0, failedPages: [] };
  }
  try {
    if (planId === null) return { rewrittenLinks: 0, failedPages: [] };
    return await repairLinks(engine, planId, moving, prePaths, actor, new Map());
  } finally {
    for (const to of fileMoves.values()) raisePageEvent(engine, 'page.moved', to, actor);
    treeChanged(engine, [...fileMoves.keys(), ...fileMoves.values()]);
  }
}

/** Finishes the moves in which an earlier engine was stopped. */
export async function resumeInterruptedMoves(engine: EngineState): Promise<void> {
  for (const { id, plan, progress } of await engine.moveQueue.run(() => engine.movePlans.list())) {
    await engine.moveQueue.run(async () => {
      const stillThere = async (pairs: readonly (readonly [string, string])[]): Promise<Map<string, string>> => {
        const standing = await Promise.all(pairs.map(([, to]) => engine.files.exists(to)));
        return new Map(pairs.filter((_, at) => standing[at]));
      };
      const moving = { moves: await stillThere(plan.moves), fileMoves: await stillThere(plan.fileMoves) };
      // Documents and history follow too, and whoever asks for an old name.
      for (const [from, to] of moving.moves) if (fileAt(engine, from) === null) await carry(engine, from, to);
      if (plan.links === 'keep') return engine.movePlans.finish(id);
      const { failedPages } = await repairLinks(engine, id, moving, plan.prePaths, plan.actor, progress);
      for (const to of moving.fileMoves.values()) raisePageEvent(engine, 'page.moved', to, plan.actor);
      engine.resumedFailures.push(...failedPages);
    });
  }
}
