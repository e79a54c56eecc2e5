import { z } from '@corvelane/protocol';
import { toolFamilyOn } from '@corvelane/protocol/model/agents/personas';
import { tool, type Tool } from 'ai';
import { ARTIFACT_LOADS } from '../../skills/built-in/index.ts';
import type { ToolContext } from '../context.ts';
import { normalizedWorkspacePath } from '../reach/access.ts';
import { partialReadRefusal, writeRefusal } from '../reach/refusals.ts';
import { checkpointNote, tellChange, writeText } from './change.ts';
import { filePath } from './input.ts';
import { writeBase } from './standing-text.ts';

const ARTIFACT_LINE =
  `- .html: an interactive artifact, one self-contained page. ${ARTIFACT_LOADS} A copy button works by calling ` +
  'navigator.clipboard.writeText inside its click handler.';

const descriptionFor = (artifacts: boolean): string =>
  [
    'Create or replace a file with its full content. The extension decides what is written:',
    '- .md: a knowledge-base page in Markdown.',
    ...(artifacts ? [ARTIFACT_LINE] : []),
    '- .docx: a document, rendered from Markdown.',
    '- .xlsx: a spreadsheet, from CSV-shaped rows; a cell starting with "=" becomes a real formula.',
    'When the content is larger than one reply, go on with `append: true`, which continues a file started earlier in ' +
      'this run. The reviewer always sees the whole assembled file.',
  ].join('\n');

export const writeFileTool = (context: ToolContext): Tool =>
  tool({
    description: descriptionFor(toolFamilyOn(context.persona, 'artifacts')),
    inputSchema: z.object({
      path: filePath(),
      content: z.string().describe('the full file content, or the next chunk when append is true'),
      append: z.boolean().optional().describe('continue the file this run already started instead of replacing it'),
    }),
    async execute({ path, content, append = false }, { toolCallId }) {
      const refused = await writeRefusal(context, path);
      if (refused) return refused;
      if (!append && context.partialReads.has(normalizedWorkspacePath(path))) return partialReadRefusal(path);
      const { propose, text: basedOn } = await writeBase(context, path);
      const { checkpointId, bytes } = await writeText(context, { path, content, append, propose, basedOn, toolCallId });
      return tellChange(context, path, {
        propose,
        done: `Wrote ${path}${checkpointNote(checkpointId)}.`,
        proposed: `Proposed a write to ${path}${checkpointNote(checkpointId)}.`,
        more: append ? ` The file now holds ${bytes} characters.` : '',
      });
    },
  });
