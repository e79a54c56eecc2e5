import {
  NAME_TAKEN,
  RpcError,
  type Actor,
  type PageFrontmatter,
  type PageMeta,
  FILE_NOT_FOUND,
} from '@corvelane/protocol';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';
import { updatePageFrontmatter } from '@corvelane/storage';
import type { Conversation } from '../../history/change-groups.ts';
import { atFreePath } from '../../workspace/free-names.ts';
import { pageFrontmatter, pageMeta, pageRead } from '../reads.ts';
import { assertNameIsSafe, staleOverwrite } from '../refusals.ts';
import { proposeWrite } from '../review/proposals.ts';
import type { EngineState } from '../state.ts';
import { currentText, diskText } from './disk-text.ts';
import { writeThrough } from './write-path.ts';

export interface WriteOptions extends Conversation {
  /** True: the change waits for the person's review instead of being written. */
  propose?: boolean | undefined;
  /** The text that the writer read. */
  basedOn?: string | undefined;
  via?: string | undefined;
}

/** Writes a page whole. The id is the proposal's or the recorded change's, or empty when nothing was recorded. */
export async function pageWrite(
  engine: EngineState,
  path: string,
  markdown: string,
  actor: Actor,
  options: WriteOptions = {},
): Promise<{ checkpointId: string }> {
  if (options.propose) {
    const current = await currentText(engine, path);
    if (options.basedOn !== undefined && options.basedOn !== current) throw staleOverwrite(path);
    const proposal = await proposeWrite(engine, path, actor, current, markdown, options.runId, options);
    return { checkpointId: proposal.id };
  }
  const { propose: _, ...stamps } = options;
  const checkpoint = await writeThrough(engine, path, markdown, actor, { ...stamps, checkpoint: 'immediate' });
  return { checkpointId: checkpoint?.id ?? '' };
}

export async function pageCreate(engine: EngineState, path: string, actor: Actor): Promise<PageMeta> {
  assertNameIsSafe(path);
  if (await engine.files.exists(path)) throw new RpcError(`page exists: ${path}`, NAME_TAKEN, { path });
  await writeThrough(engine, path, '', actor, { checkpoint: 'immediate', create: true });
  return pageMeta(engine, path);
}

/** Changes a page as it is when the write has its turn, whatever another program saved since somebody looked at it. */
export const pageChange = (
  engine: EngineState,
  path: string,
  change: (markdown: string) => string,
  actor: Actor,
): Promise<void> =>
  retryStale(async () => {
    const { markdown } = await pageRead(engine, path);
    const text = change(markdown);
    if (text === markdown) return;
    await writeThrough(engine, path, text, actor, { checkpoint: 'immediate', basedOn: markdown });
  });

/** Changes single entries of a page's frontmatter; null removes one. */
export async function pagePatchFrontmatter(
  engine: EngineState,
  path: string,
  patch: Readonly<Record<string, unknown>>,
  actor: Actor,
): Promise<{ frontmatter: PageFrontmatter }> {
  await pageChange(engine, path, (markdown) => updatePageFrontmatter(markdown, patch), actor);
  return pageFrontmatter(engine, path);
}

export async function pageDuplicate(engine: EngineState, path: string, actor: Actor): Promise<{ path: string }> {
  const text = await currentText(engine, path);
  if (!text && !(await engine.files.exists(path))) {
    throw new RpcError(`page not found: ${path}`, FILE_NOT_FOUND, { path });
  }
  const encoding = diskText(engine, path)?.encoding;
  const copy = await atFreePath(
    path,
    (other) => engine.files.exists(other),
    async (free) => {
      await writeThrough(engine, free, text, actor, {
        checkpoint: 'immediate',
        create: true,
        keepsName: true,
        encoding,
      });
    },
  );
  return { path: copy };
}
