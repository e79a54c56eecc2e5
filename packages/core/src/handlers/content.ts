/*
 * Maps the names of protocol methods to calls on one engine, which the returned handlers share. A
 * handler takes its request apart, passes the required fields by position and gathers the optional
 * ones in `options`; many answers are the engine's own, others are wrapped in a named field.
 * Settings are loaded and saved through the workspace functions with the engine's root, and
 * `file.extractBytes` works on the bytes it is sent without asking the engine. `satisfies` checks
 * the handlers against the protocol while the object keeps its exact keys, so a caller can see
 * which methods are covered here.
 */
import { PROTOCOL_MISMATCH, PROTOCOL_VERSION, RpcError, type EngineHandlers } from '@corvelane/protocol';
import { setAsideHistoryTarget } from '../db/history-db.ts';
import type { Engine } from '../engine/engine.ts';
import { assertFolder } from '../engine/folder-there.ts';
import { extractBytes, type ExtractedText } from '../formats/extract.ts';
import { realWorkspacePath } from '../workspace/real-paths.ts';
import { loadSettings, updateSettings } from '../workspace/settings.ts';

/** For methods whose answer is that they did it. */
const done = async (work: unknown): Promise<Record<string, never>> => {
  // Awaiting takes a promise as well as a plain value, so synchronous engine calls can be passed
  // too. The result is dropped, but a rejection goes through to the caller: the empty answer is
  // given only once the work has succeeded.
  await work;
  return {};
};

/**
 * `ExtractedText` leaves `truncated` out unless the text was cut, while the answer here always
 * carries it. The default has to come before the spread: `{ kind, text }` gains `truncated:
 * false`, and a cut text overrides it with `true`. The other way round, every cut text would be
 * reported as whole.
 */
const wholeUnlessTold = (extracted: ExtractedText) => ({ truncated: false, ...extracted });

/** Pages, files, history and search: what the engine itself answers. */
export const contentHandlers = (engine: Engine) =>
  ({
    'workspace.open': ({ protocolVersion }) => {
      // Compared strictly and before anything is read from the engine, so a window with a newer or
      // older protocol gets this error and no workspace data.
      if (protocolVersion !== PROTOCOL_VERSION) {
        // The message names both versions, and the code lets the window tell this failure from
        // others without reading the text.
        throw new RpcError(
          `This workspace engine speaks protocol ${PROTOCOL_VERSION}, and this window speaks ${protocolVersion}.`,
          PROTOCOL_MISMATCH,
        );
      }
      const { meta, resumedFailures, historySetAside: aside, root } = engine;
      // The optional fields are absent, not empty, when there is nothing to tell: spreading `0`,
      // `null` or `undefined` adds no key. The failed pages are copied into a new array, so
      // changes to the answer's list do not reach the engine's. The path of a history that was set
      // aside is given only if `setAsideHistoryTarget` also finds something for it.
      return {
        workspaceId: meta.workspaceId,
        name: meta.name,
        ...(resumedFailures.length && { failedPages: [...resumedFailures] }),
        ...(aside && setAsideHistoryTarget(root, aside) && { setAsideHistoryPath: aside }),
      };
    },
    'workspace.confirmEmptied': async () => {
      // Awaited so that a failure reaches the window instead of an empty answer that looks like
      // success.
      await engine.believeEmptied();
      return {};
    },
    'workspace.tree': async ({ namespace }) => ({ tree: await engine.tree(namespace) }),

    'page.create': ({ path, actor }) => engine.pageCreate(path, actor),
    'page.read': ({ path }) => engine.pageRead(path),
    'page.write': ({ path, markdown, actor, ...options }) => engine.pageWrite(path, markdown, actor, options),
    'page.rename': ({ from, to, actor, ...options }) => engine.pageRename(from, to, actor, options),
    'page.move': ({ from, to, actor, ...options }) => engine.pageRename(from, to, actor, options),
    'page.delete': ({ path, actor }) => done(engine.pageDelete(path, actor)),
    'page.markOpened': ({ path }) => done(engine.markOpened(path)),
    'page.unread': () => ({ pages: engine.unread() }),
    'page.frontmatter': ({ path }) => engine.pageFrontmatter(path),
    'page.patchFrontmatter': ({ path, patch, actor }) => engine.pagePatchFrontmatter(path, patch, actor),
    'page.frontmatterUnder': ({ prefix, limit }) => engine.frontmatterUnder(prefix, limit),
    'page.duplicate': ({ path, actor }) => engine.pageDuplicate(path, actor),
    'project.pages': () => ({ pages: engine.index.projectPages() }),

    'artifact.write': ({ path, html, actor, ...options }) => engine.artifactWrite(path, html, actor, options),
    'artifact.read': ({ path }) => engine.artifactRead(path),
    'artifact.state.read': ({ path }) => engine.artifactStateRead(path),
    'artifact.state.write': ({ path, state }) => engine.artifactStateWrite(path, state),
    'artifact.fetch': (request) => engine.artifactFetch(request),

    'file.place': async ({ path }) => ({ path: await realWorkspacePath(engine.files, path) }),
    'file.extract': async ({ path }) => wholeUnlessTold(await engine.fileExtract(path)),
    'file.extractBytes': async ({ name, bytes }) => wholeUnlessTold(await extractBytes(name, bytes)),
    'file.read': ({ path }) => engine.fileRead(path),
    'file.write': ({ path, content, actor, ...options }) => engine.fileWrite(path, content, actor, options),
    'file.proposeDelete': ({ path, actor, runId, ...options }) => engine.proposeDelete(path, actor, runId, options),
    'file.rename': ({ from, to, actor, ...options }) => engine.fileRename(from, to, actor, options),
    'file.trash': ({ path, actor }) => done(engine.fileDelete(path, actor)),
    'file.writeBinary': ({ path, bytes, actor }) => done(engine.fileWriteBinary(path, bytes, actor)),
    'attachment.write': ({ pagePath, name, bytes }) => engine.attachmentWrite(pagePath, name, bytes),
    'files.import': ({ paths, into, actor }) => engine.importFiles(paths, into, actor),

    'folder.create': async ({ path, actor, ...options }) => ({
      path,
      ...(await engine.folderCreate(path, actor, options)),
    }),
    'folder.rename': ({ from, to, actor, ...options }) => engine.folderRename(from, to, actor, options),
    'folder.delete': ({ path, actor }) => engine.folderDelete(path, actor),
    'folder.agentNotes': ({ path }) => ({ notes: engine.folderAgentNotes(path) }),

    'trash.list': async () => ({ entries: await engine.trashList() }),
    'trash.restore': ({ id, actor }) => engine.trashRestore(id, actor),
    'trash.empty': ({ ids }) => engine.trashEmpty(ids),

    'tag.list': () => ({ tags: engine.index.allTags() }),
    'tag.pages': ({ tag }) => ({ pages: engine.index.pagesWithTag(tag) }),
    'graph.data': () => engine.index.graph(engine.files),
    'backlinks.of': async ({ path }) => ({ backlinks: await engine.backlinks(path) }),
    'search.query': async ({ query, limit, folders }, signal) => ({
      hits: await engine.search(query, limit, { folders, signal }),
    }),
    'search.reindex': async () => ({ indexed: await engine.rebuildSemantic() }),
    'search.status': () => engine.searchStatus(),

    'checkpoint.list': ({ path, ...filter }) => ({
      checkpoints: engine.checkpoints.list({ ...filter, pagePath: path }),
    }),
    'checkpoint.gists': async ({ path }) => ({ gists: await engine.checkpoints.gists(path) }),
    'checkpoint.get': ({ id }) => ({ checkpoint: engine.checkpoints.get(id) }),
    'activity.list': ({ limit, textsUpTo }) => ({
      checkpoints: textsUpTo ? engine.checkpoints.recent(limit, textsUpTo) : engine.checkpoints.list({}, limit),
    }),
    'checkpoint.prune': ({ olderThanDays }) => ({ removed: engine.checkpoints.prune(olderThanDays) }),
    'checkpoint.preview': ({ id }) => engine.previewCheckpoint(id),
    'checkpoint.apply': ({ id }) => engine.applyCheckpoint(id),
    'checkpoint.reject': ({ id }) => done(engine.rejectCheckpoint(id)),
    'checkpoint.restore': ({ id, actor }) => engine.restoreCheckpoint(id, actor),
    'checkpoint.undo': ({ id, actor }) => engine.undoCheckpoint(id, actor),

    'settings.get': async () => ({ settings: await loadSettings(engine.root) }),
    'settings.patch': async ({ patch }) => {
      // Must come before the update: if it throws, the call is rejected and no settings are
      // changed.
      assertFolder(engine);
      return { settings: await updateSettings(engine.root, patch) };
    },
  }) satisfies Partial<EngineHandlers>;
