/*
 * Turns a request to move a page, a folder or another file into maps of old and new paths, and
 * hands them to `carryOut` together with the disk move to make. Checks that need only the two
 * paths come first. The rest runs inside `inTurn`, after it has seen that the source exists and
 * the target is free. With `options.propose` nothing moves, and a checkpoint records what was
 * asked.
 */
import {
  type Actor,
  carriedFolderPagePath,
  documentBasename,
  FOLDER_CYCLE,
  FOLDER_PAGE_RENAME,
  folderName,
  folderOfPage,
  folderPagePath,
  isCanvasPath,
  isPagePath,
  isUnderFolder,
  RpcError,
  withoutTrailingSlash,
} from '@corvelane/protocol';
import type { EngineState } from '../engine/state.ts';
import { carryOut, type Move, type MoveAnswer, type MoveOptions } from './carry-out.ts';
import { assertFree, assertNewName, assertThere, nameTaken } from './names.ts';

/**
 * The name checks throw before there is a promise, as the function is not async; a missing source
 * or a taken target rejects the promise instead.
 */
export function pageRename(
  engine: EngineState,
  from: string,
  to: string,
  actor: Actor,
  options: MoveOptions = {},
): Promise<MoveAnswer> {
  const move = { from, to, actor, options };
  assertNewName(move, options.keepsName);
  // Only a new basename is refused: `Notes/Notes.md` may go to `Archive/Notes.md`, but not to
  // `Notes/Plan.md`.
  if (options.links !== 'keep' && folderOfPage(from) && documentBasename(to) !== documentBasename(from)) {
    const name = documentBasename(from);
    throw new RpcError(`${name} is the page of its folder. Rename the folder instead.`, FOLDER_PAGE_RENAME);
  }
  return inTurn(engine, move, 'page', async () => {
    if (options.propose) return propose(engine, move);
    const only = new Map([[from, to]]);
    return carryOut(engine, move, { moves: only, fileMoves: only }, () => engine.files.move(from, to));
  });
}

export function folderRename(
  engine: EngineState,
  from: string,
  to: string,
  actor: Actor,
  options: MoveOptions = {},
): Promise<MoveAnswer & { movedPages: number }> {
  const move = { from, to, actor, options };
  assertNewName(move, options.keepsName);
  // Equal paths pass here and are refused later by `assertFree`, as the target then exists.
  if (from !== to && isUnderFolder(from, to)) throw new RpcError('A folder cannot be moved into itself.', FOLDER_CYCLE);
  return inTurn(engine, move, 'folder', async () => {
    // The folder's page follows the folder's name.
    const fromPage = folderPagePath(from);
    const toPage = folderPagePath(to);
    // A folder that only changes its parent keeps its name, so its page already fits.
    const pageFollows =
      options.links !== 'keep' && folderName(from) !== folderName(to) && (await engine.files.exists(fromPage));
    // If `Notes` becomes `Plans` while it holds both `Notes.md` and `Plans.md`, two pages would
    // claim `Plans/Plans.md`. This must be known before the folder moves, because the page gets
    // its name only afterwards.
    if (pageFollows && (await engine.files.exists(`${withoutTrailingSlash(from)}/${folderName(to)}.md`))) {
      throw nameTaken(toPage);
    }
    if (options.propose) return { ...propose(engine, move), movedPages: 0 };

    // Only the front changes: from `a/b/` to `c`, `a/b/x/y.md` loses its first 3 characters and
    // becomes `c/x/y.md`.
    const inside = (path: string): [string, string] => [
      path,
      withoutTrailingSlash(to) + path.slice(withoutTrailingSlash(from).length),
    ];
    const documents = engine.index.allDocumentPaths().filter((path) => path !== from && isUnderFolder(from, path));
    const onDisk = (await engine.files.walk(from)).filter((entry) => entry.kind === 'file').map((entry) => entry.path);
    const moves = new Map(documents.map(inside));
    // The index gives the documents and the walk gives other files too; a path found by both is
    // one key.
    const fileMoves = new Map([...documents, ...onDisk].map(inside));
    // Must follow the filling of the maps, since it replaces the pair that `inside` made:
    // `Notes/Notes.md` goes to `Plans/Plans.md`, not to `Plans/Notes.md`.
    if (pageFollows) for (const map of [moves, fileMoves]) map.set(fromPage, toPage);

    const folderPage = pageFollows ? { carried: carriedFolderPagePath(from, to), named: toPage } : undefined;
    // The page first travels under its old name, so `carried` exists only once the folder has
    // moved.
    const answer = await carryOut(engine, move, { moves, fileMoves, folderPage }, async () => {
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
  const move = { from, to, actor, options };
  assertNewName(move, options.keepsName);
  // Awaited before the move takes its turn, so other moves do not wait for it.
  if (!options.propose) await engine.files.land(from);
  return inTurn(engine, move, 'file', async () => {
    if (options.propose) return propose(engine, move);
    const document = isCanvasPath(from) && isCanvasPath(to);
    const only = new Map([[from, to]]);
    // The pair is always a file move. Unless both ends are canvases, `moves` stays empty and no
    // document is carried along.
    const moving = { moves: document ? only : new Map<string, string>(), fileMoves: only };
    return carryOut(engine, move, moving, () => engine.files.disk.move(from, to));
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
  // A failed look counts as no folder, and the names then decide between page and file.
  const standing = await engine.files.stat(from).catch(() => null);
  if (standing?.directory) return folderRename(engine, from, to, actor, options);
  if (isPagePath(from) && isPagePath(to)) return pageRename(engine, from, to, actor, options);
  return fileRename(engine, from, to, actor, options);
}

/** Moves wait for each other, since each may change what the next one finds. */
const inTurn = <Answer>(
  engine: EngineState,
  move: Move,
  what: 'page' | 'folder' | 'file',
  work: () => Promise<Answer>,
): Promise<Answer> =>
  engine.moveQueue.run(async () => {
    await assertThere(engine, move.from, what);
    await assertFree(engine, move);
    return work();
  });

/**
 * Called after the checks in `inTurn`, so a proposal with a missing source or a taken target is
 * refused as a real move would be.
 */
function propose(engine: EngineState, { from, to, actor, options }: Move): MoveAnswer {
  const { runId, threadId, toolCallId } = options;
  const { id } = engine.checkpoints.propose(from, actor, from, to, runId, { intent: 'move', threadId, toolCallId });
  return { rewrittenLinks: 0, failedPages: [], checkpointId: id };
}
