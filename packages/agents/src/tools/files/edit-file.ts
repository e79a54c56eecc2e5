/*
 * Replaces one exact passage in a file by reading the current text, computing the edited text and
 * writing it with the text it was based on. These three steps run inside `retryStale`, so a new
 * attempt starts from the file as it then stands. Outcomes that are no write come back as strings
 * and are turned into advice for the model afterwards.
 */
import { z } from '@corvelane/protocol';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';
import { tool, type Tool } from 'ai';
import type { ToolContext } from '../context.ts';
import { writeRefusal } from '../reach/refusals.ts';
import { proposes } from '../reach/review.ts';
import { replaceOnce } from '../texts/replace-once.ts';
import { checkpointNote, tellChange, writeText } from './change.ts';
import { filePath } from './input.ts';
import { draftText, exactText } from './standing-text.ts';

export const editFileTool = (context: ToolContext): Tool =>
  tool({
    description:
      'Replace an exact string in a file. Cheaper and safer than a rewrite: a revision costs only the difference. ' +
      'old_text must appear exactly once, so include enough context to make it unique.',
    inputSchema: z.object({
      path: filePath(),
      old_text: z.string().min(1).describe('the exact text to replace, unique in the file'),
      new_text: z.string().describe('what replaces it; empty string deletes the old text'),
    }),
    async execute({ path, old_text, new_text }, { toolCallId }) {
      const refused = await writeRefusal(context, path);
      if (refused) return refused;
      const propose = proposes(context, path);
      // Somebody who types in the file meanwhile must not make the agent begin again.
      const written = await retryStale(async () => {
        // Must stay inside the callback: a text read once outside would be just as stale on the
        // next attempt.
        const basedOn = await draftText(context, path, exactText);
        const edited = replaceOnce(basedOn, old_text, new_text);
        // Returned, not thrown, so a missing or repeated passage ends the attempts without a
        // write.
        if (typeof edited === 'string') return edited;
        const change = await writeText(context, { path, content: edited.text, propose, basedOn, toolCallId });
        // Follows the write, so `knownTexts` takes in the edit only once the engine has accepted
        // it.
        context.knownTexts.edited(path, basedOn, edited.text);
        return change;
      });
      if (written === 'missing') return `No match in ${path}. Read the file and copy the text exactly.`;
      if (written === 'repeated') {
        return `That text appears more than once in ${path}. Include more surrounding context so it matches exactly one place.`;
      }
      const { checkpointId } = written;
      return tellChange(context, path, {
        propose,
        done: `Edited ${path}${checkpointNote(checkpointId)}.`,
        proposed: `Proposed an edit to ${path}${checkpointNote(checkpointId)}.`,
      });
    },
  });
