import {
  documentBasename,
  FILE_NOT_FOUND,
  FOLDER_CYCLE,
  FOLDER_PAGE_RENAME,
  folderName,
  folderOfPage,
  folderPagePath,
  carriedFolderPagePath,
  isCanvasPath,
  isDocumentPath,
  isMachineryPath,
  isPagePath,
  isUnderFolder,
  NAME_TAKEN,
  RpcError,
  withoutTrailingSlash,
  type Actor,
  type MoveResult,
} from '@corvelane/protocol';
import { carry } from './adrift.ts';
import { raisePageEvent, treeChanged } from './announce.ts';
import { fileAt } from './disk-text.ts';
import { type Moved, type PathMap, repairLinks } from './link-repairs.ts';
import { lockPaths } from './locks.ts';
import { ingestDelete, ingestExternalChange } from './outside-changes.ts';
import type { EngineState } from './state.ts';
import { assertNameIsSafe, type Conversation } from './write-path.ts';

interface MoveOptions extends Conversation {
  /** True: the move waits for the person's review. */
  propose?: boolean | undefined;
  /** "keep": another device made the move, and sends the links that it rewrote and the folder's page that it renamed. */
  links?: 'keep';
  /** "none": the caller's own entry is the history of this move. */
  history?: 'none';
  /** The new name is one that was there before. */
  keepsName?: boolean;
}

interface Moving extends Moved {
  /** The page that a folder shows as its own follows the folder's name: where it came to lie, and its new name. */
  folderPage?: { carried: string; named: string } | undefined;
}

type MoveAnswer = MoveResult & { checkpointId: string };

export function pageRename(
  engine: EngineState,
  from: string,
  to: string,
  actor: Actor,
  options: MoveOptions = {},
): Promise<MoveAnswer> {
  assertNewName(from, to, options);
  if (options.links !== 'keep' && folderOfPage(from) && documentBasename(to) !== documentBasename(from)) {
    const name = documentBasename(from);
    throw new RpcError(`${name} is the page of its folder. Rename the folder instead.`, FOLDER_PAGE_RENAME);
  }
  return engine.moveQueue.run(async () => {
    await assertThere(engine, from, 'page');
    await assertFree(engine, from, to);
    if (options.propose) return held(engine, from, to, actor, options);
    const moving = { moves: new Map([[from, to]]), fileMoves: new Map([[from, to]]) };
    return carryOut(engine, from, to, moving, actor, options, () => engine.files.move(from, to));
  });
}

export function folderRename(
  engine: EngineState,
  from: string,
  to: string,
  actor: Actor,
  options: MoveOptions = {},
): Promise<MoveAnswer & { movedPages: number }> {
  assertNewName(from, to, options);
  if (from !== to && isUnderFolder(from, to)) throw new RpcError('A folder cannot be moved into itself.', FOLDER_CYCLE);
  return engine.moveQueue.run(async () => {
    await assertThere(engine, from, 'folder');
    await assertFree(engine, from, to);
    // The folder's page follows the folder's name.
    const fromPage = folderPagePath(from);
    const toPage = folderPagePath(to);
    const pageFollows =
      options.links !== 'keep' && folderName(from) !== folderName(to) && (await engine.files.exists(fromPage));
    if (pageFollows && (await engine.files.exists(`${withoutTrailingSlash(from)}/${folderName(to)}.md`))) {
      throw nameTaken(toPage);
    }
    if (options.propose) return { ...held(engine, from, to, actor, options), movedPages: 0 };

    const inside = (path: string): [string, string] => [
      path,
      withoutTrailingSlash(to) + path.slice(withoutTrailingSlash(from).length),
    ];
    const documents = engine.index.allDocumentPaths().filter((path) => path !== from && isUnderFolder(from, path));
    const onDisk = (await engine.files.walk(from)).filter((entry) => entry.kind === 'file').map((entry) => entry.path);
    const moves = new Map(documents.map(inside));
    const fileMoves = new Map([...documents, ...onDisk].map(inside));
    if (pageFollows) for (const map of [moves, fileMoves]) map.set(fromPage, toPage);

    const folderPage = pageFollows ? { carried: carriedFolderPagePath(from, to), named: toPage } : undefined;
    const answer = await carryOut(engine, from, to, { moves, fileMoves, folderPage }, actor, options, async () => {
      await engine.files.move(from, to);
      if (folderPage) await engine.files.move(folderPage.carried, folderPage.named);
    });
    return { ...answer, movedPages: moves.size };
  });
}

/** Moves any one file; a canvas that stays one is a document, and a change of type takes one end out and the other in. */
export async function fileRename(
  engine: EngineState,
  from: string,
  to: string,
  actor: Actor,
  options: MoveOptions = {},
): Promise<MoveAnswer> {
  assertNewName(from, to, options);
  if (!options.propose) await engine.files.land(from);
  return engine.moveQueue.run(async () => {
    await assertThere(engine, from, 'file');
    await assertFree(engine, from, to);
    if (options.propose) return held(engine, from, to, actor, options);
    const document = isCanvasPath(from) && isCanvasPath(to);
    const only = new Map([[from, to]]);
    const moving = { moves: document ? only : new Map<string, string>(), fileMoves: only };
    return carryOut(engine, from, to, moving, actor, options, () => engine.files.disk.move(from, to));
  });
}

/** Moves whatever stands at a path, as proposals and restores need it. */
export async function moveBack(
  engine: EngineState,
  from: string,
  to: string,
  actor: Actor,
  options: MoveOptions = {},
): Promise<MoveAnswer> {
  const standing = await engine.files.stat(from).catch(() => null);
  if (standing?.directory) return folderRename(engine, from, to, actor, options);
  if (isPagePath(from) && isPagePath(to)) return pageRename(engine, from, to, actor, options);
  return fileRename(engine, from, to, actor, options);
}

/** Other programs allow names that people may not choose here. They can be kept. */
function assertNewName(from: string, to: string, { keepsName }: MoveOptions): void {
  const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1);
  if (!keepsName && nameOf(from) !== nameOf(to)) assertNameIsSafe(to);
}

async function assertThere(engine: EngineState, path: string, what: 'page' | 'folder' | 'file'): Promise<void> {
  if (!(await engine.files.exists(path))) throw new RpcError(`${what} not found: ${path}`, FILE_NOT_FOUND, { path });
}

const nameTaken = (path: string): RpcError => new RpcError(`target exists: ${path}`, NAME_TAKEN, { path });

async function assertFree(engine: EngineState, from: string, to: string): Promise<void> {
  if (await isOtherSpelling(engine, from, to)) return;
  if ((await engine.files.exists(to)) || engine.namesHeld?.(to)) throw nameTaken(to);
}

/** On a volume that ignores letter case, a name may be changed to another spelling of itself. */
async function isOtherSpelling(engine: EngineState, from: string, to: string): Promise<boolean> {
  if (from === to || (await engine.files.named(to))) return false;
  const [source, target] = await Promise.all([engine.files.identity(from), engine.files.identity(to)]);
  return source !== null && source.ino !== '0' && source.ino === target?.ino;
}

function held(engine: EngineState, from: string, to: string, actor: Actor, options: MoveOptions): MoveAnswer {
  const { runId, threadId, toolCallId } = options;
  const { id } = engine.checkpoints.propose(from, actor, from, to, runId, { intent: 'move', threadId, toolCallId });
  return { rewrittenLinks: 0, failedPages: [], checkpointId: id };
}

async function carryOut(
  engine: EngineState,
  from: string,
  to: string,
  moving: Moving,
  actor: Actor,
  options: MoveOptions,
  move: () => Promise<void>,
): Promise<MoveAnswer> {
  const { planId, prePaths } = await relocate(engine, from, to, moving, actor, options, move);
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
  from: string,
  to: string,
  { moves, fileMoves, folderPage }: Moving,
  actor: Actor,
  options: MoveOptions,
  move: () => Promise<void>,
): Promise<{ planId: string | null; prePaths: string[] }> {
  return lockPaths(engine, [...fileMoves.keys(), ...fileMoves.values()], async () => {
    const prePaths = engine.index.allDocumentPaths();
    const { links } = options;
    const plan = { version: 1 as const, moves: [...moves], fileMoves: [...fileMoves], prePaths, actor };
    const planId = fileMoves.size > 0 ? await engine.movePlans.write({ ...plan, ...(links && { links }) }) : null;
    try {
      // Somebody may have taken the new name since it was asked for.
      await assertFree(engine, from, to);
      await move();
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
      const { threadId, toolCallId } = options;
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

/** Installs who knows the names that the followed cloud workspace holds; answers how to remove them again. */
export function holdNames(engine: EngineState, held: (path: string) => boolean): () => void {
  engine.namesHeld = held;
  return () => {
    if (engine.namesHeld === held) engine.namesHeld = null;
  };
}
