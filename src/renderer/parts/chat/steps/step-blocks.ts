import { unmetCall } from '@corvelane/protocol/model/threads/tool-answers';
import type { LivePart, ReasoningPart, ToolPart } from '../../../app/engine/chat/live-parts.ts';
import { parsedJson } from './parsed-json.ts';
import type { FileItem, TextItem, ToolItem, TranscriptItem } from '../transcript/transcript-model.ts';

/** What an agent did between two stretches of prose. `live`: it comes from the run that streams in now. */
export type LedgerStep =
  | { kind: 'tool'; tool: ToolItem; live?: ToolPart }
  | { kind: 'reasoning'; text: string; live?: ReasoningPart };

export type TranscriptBlock =
  | { kind: 'prose'; part: TextItem | FileItem }
  | { kind: 'ledger'; steps: readonly LedgerStep[] };

export const blocksOf = (items: readonly TranscriptItem[]): TranscriptBlock[] =>
  grouped(
    items.map((item) => {
      if (item.kind === 'tool') return { kind: 'tool', tool: item };
      return item.kind === 'reasoning' ? { kind: 'reasoning', text: item.text } : item;
    }),
  );

export const liveBlocksOf = (parts: readonly LivePart[]): TranscriptBlock[] =>
  grouped(
    parts.map((part) => {
      if (part.kind === 'text') return part;
      if (part.kind === 'reasoning') return { kind: 'reasoning', text: part.text, live: part };
      const { name, args, output, callId } = part;
      // A preview that was cut says nothing certain; the stored answer will.
      const errorText = part.errorText || (unmetCall(name, parsedJson(output)) ?? '');
      const state = errorText ? 'error' : part.state;
      const tool: ToolItem = { kind: 'tool', name, state, input: args, output, errorText, toolCallId: callId };
      return { kind: 'tool', tool, live: part };
    }),
  );

/** Steps that follow each other share a ledger; prose stands between ledgers. */
function grouped(pieces: readonly (LedgerStep | TextItem | FileItem)[]): TranscriptBlock[] {
  const blocks: TranscriptBlock[] = [];
  let steps: LedgerStep[] | null = null;
  for (const piece of pieces) {
    if (piece.kind === 'text' || piece.kind === 'file') {
      blocks.push({ kind: 'prose', part: piece });
      steps = null;
    } else if (steps) {
      steps.push(piece);
    } else {
      blocks.push({ kind: 'ledger', steps: (steps = [piece]) });
    }
  }
  return blocks;
}

/** The calls that the steps of a conversation made, in their order. */
export const toolCallsIn = (blocks: readonly TranscriptBlock[]): string[] =>
  blocks.flatMap((block) =>
    block.kind === 'ledger' ? block.steps.flatMap((step) => (step.kind === 'tool' && step.tool.toolCallId) || []) : [],
  );
