/*
 * Creates a folder through the engine, at once or as a proposal, after `refusal` has let the path
 * pass. One engine call serves both cases, and `propose` picks the matching answer.
 */
import { withoutTrailingSlash, z } from '@corvelane/protocol';
import { tool, type Tool } from 'ai';
import type { ToolContext } from '../context.ts';
import { refusal } from '../reach/refusals.ts';
import { proposes } from '../reach/review.ts';
import { byAgent, checkpointNote, tellChange } from './change.ts';
import { filePath } from './input.ts';

export const createFolderTool = (context: ToolContext): Tool =>
  tool({
    description: 'Create an empty folder such as "Projects/Archive".',
    inputSchema: z.object({ path: filePath() }),
    async execute(input, { toolCallId }) {
      // Later steps all use this form, so "Projects/" and "Projects" are checked, recorded and
      // reported alike.
      const path = withoutTrailingSlash(input.path);
      const refused = await refusal(context, path);
      if (refused) return refused;
      const propose = proposes(context, path);
      const { checkpointId } = await context.engine['folder.create']({
        path,
        propose,
        ...byAgent(context, toolCallId),
      });
      // Recorded after the engine call, so a call that throws leaves no trace in the set.
      context.touchedPages.add(path);
      return tellChange(context, path, {
        propose,
        done: `Created the folder ${path}.`,
        proposed: `Proposed creating the folder ${path}${checkpointNote(checkpointId)}.`,
      });
    },
  });
