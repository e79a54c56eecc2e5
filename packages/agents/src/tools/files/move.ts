/*
 * Moves a file or folder after checking both ends and finding the source in the workspace tree.
 * The kind of node decides the engine call: folders are renamed as a whole, anything else goes
 * through `moveFile`. Their results share the fields for repaired links and failed pages, from
 * which one answer is built.
 */
import { isPagePath, namespaceOf, withoutTrailingSlash, z, type MoveResult } from '@corvelane/protocol';
import { tool, type Tool } from 'ai';
import { nodeAt } from '../../workspace-tree.ts';
import type { ToolContext } from '../context.ts';
import { refusal, writeRefusal } from '../reach/refusals.ts';
import { proposes } from '../reach/review.ts';
import { byAgent, checkpointNote, tellChange } from './change.ts';
import { filePath } from './input.ts';

export const moveTool = (context: ToolContext): Tool =>
  tool({
    description: 'Move or rename a file or folder. Wiki links pointing at it are repaired across the workspace.',
    inputSchema: z.object({ from: filePath(), to: filePath() }),
    async execute(input, { toolCallId }) {
      const [from, to] = [withoutTrailingSlash(input.from), withoutTrailingSlash(input.to)];
      const refused = (await refusal(context, from)) ?? (await writeRefusal(context, to));
      if (refused) return refused;
      const { engine, touchedPages } = context;
      const { tree } = await engine['workspace.tree']({ namespace: namespaceOf(from) });
      const node = nodeAt(tree, from);
      if (!node) return `There is nothing at ${from}.`;

      // One end that needs approval is enough to turn the whole move into a proposal.
      const propose = proposes(context, from) || proposes(context, to);
      const move = { from, to, propose, ...byAgent(context, toolCallId) };
      // Stays undefined for a file, which starts `moveFile` below and also selects the wording
      // without a page count.
      const folder = node.kind === 'directory' ? await engine['folder.rename'](move) : undefined;
      const moved = folder ?? (await moveFile(context, move));
      touchedPages.add(to);
      const what = `${folder ? 'the folder ' : ''}${from} → ${to}`;
      const pages = folder ? `${folder.movedPages} pages, ` : '';
      return tellChange(context, to, {
        propose,
        done: `Moved ${what} (${pages}${moved.rewrittenLinks} links repaired).${notUpdated(moved)}`,
        proposed: `Proposed moving ${what}${checkpointNote(moved.checkpointId)}.`,
      });
    },
  });

/**
 * A page move needs a page path at both ends; when a page becomes another kind of file, or the
 * reverse, it is a plain rename.
 */
const moveFile = ({ engine }: ToolContext, move: Parameters<ToolContext['engine']['page.move']>[0]) =>
  isPagePath(move.from) && isPagePath(move.to) ? engine['page.move'](move) : engine['file.rename'](move);

/**
 * Two failed pages a.md and b.md give " 2 pages could not be updated: a.md, b.md."; the leading
 * space joins it to the sentence before.
 */
function notUpdated({ failedPages }: MoveResult): string {
  if (failedPages.length === 0) return '';
  const paths = failedPages.map(({ path }) => path).join(', ');
  return failedPages.length === 1
    ? ` 1 page could not be updated: ${paths}.`
    : ` ${failedPages.length} pages could not be updated: ${paths}.`;
}
