/*
 * Deletes one file, or proposes it, after checking permission and looking the path up in the
 * workspace tree. The same engine call serves both cases, told apart by `propose`, and its count
 * of inbound links goes into the answer as a warning.
 */
import { namespaceOf, withoutTrailingSlash, z } from '@corvelane/protocol';
import { tool, type Tool } from 'ai';
import { nodeAt } from '../../workspace-tree.ts';
import type { ToolContext } from '../context.ts';
import { refusal } from '../reach/refusals.ts';
import { proposes } from '../reach/review.ts';
import { byAgent, checkpointNote, tellChange } from './change.ts';
import { filePath } from './input.ts';

export const deleteFileTool = (context: ToolContext): Tool =>
  tool({
    description:
      "Delete one file to the trash, from where it can be restored. Inside a project's own folder this applies at once; " +
      'elsewhere a trusted agent trashes at once and any other proposes it. Folders cannot be deleted this way.',
    inputSchema: z.object({ path: filePath() }),
    async execute({ path }, { toolCallId }) {
      const refused = await refusal(context, path);
      if (refused) return refused;
      const { engine, touchedPages } = context;
      const { tree } = await engine['workspace.tree']({ namespace: namespaceOf(path) });
      // Only a directory is stopped here. A path that is not in the tree passes on to the engine,
      // whose error then reaches the caller.
      if (nodeAt(tree, withoutTrailingSlash(path))?.kind === 'directory') {
        return `${path} is a folder. delete_file deletes one file at a time.`;
      }
      const propose = proposes(context, path);
      const change = { path, propose, ...byAgent(context, toolCallId) };
      const { checkpointId, inboundLinks: links } = await engine['file.proposeDelete'](change);
      touchedPages.add(path);
      const note = checkpointNote(checkpointId);
      // With 2 inbound links the answer adds " 2 page(s) link to it; those links will break.";
      // with 0 it adds nothing.
      const broken = links > 0 ? ` ${links} page(s) link to it; those links will break.` : '';
      return tellChange(context, path, {
        propose,
        done: `Deleted ${path}${note}.${broken} It is in the trash and stays restorable.`,
        proposed: `Proposed deleting ${path}${note}.${broken} Approved deletions go to the trash.`,
      });
    },
  });
