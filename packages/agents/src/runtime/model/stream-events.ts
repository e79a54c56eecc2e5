/*
 * Turns one chunk of a model's UI message stream into at most one run event, stamped with the run
 * and thread ids; a chunk with no counterpart gives null. The caller keeps `inputChars` from one
 * call to the next, since a delta carries only its own piece while the progress event reports a
 * running total.
 */
import type { UIMessageChunk } from 'ai';
import type { AgentRunEvent } from '../run/run-events.ts';
import { previewArgs } from './preview.ts';

/** What a piece of the model's stream tells the windows, if anything. `inputChars` counts by call id. */
export function runEventOf(
  chunk: UIMessageChunk,
  run: { readonly runId: string; readonly threadId: string },
  inputChars: Map<string, number>,
): AgentRunEvent | null {
  const { type } = chunk;
  const ofRun = { runId: run.runId, threadId: run.threadId };
  if (type === 'text-delta') return { type: 'text', ...ofRun, text: chunk.delta };
  if (type === 'reasoning-delta') return { type: 'reasoning', ...ofRun, text: chunk.delta };
  if (!('toolCallId' in chunk)) return null;

  const ofCall = { ...ofRun, callId: chunk.toolCallId };
  if (type === 'tool-input-start') return { type: 'tool', ...ofCall, name: chunk.toolName, args: '' };
  if (type === 'tool-input-delta') {
    // Deltas of 5 and then 7 characters report 5 and then 12. Entries are not removed here, so a
    // call id seen again goes on from its old total.
    const total = (inputChars.get(chunk.toolCallId) ?? 0) + chunk.inputTextDelta.length;
    inputChars.set(chunk.toolCallId, total);
    return { type: 'tool-progress', ...ofCall, inputChars: total };
  }
  if (type === 'tool-input-available') {
    return { type: 'tool', ...ofCall, name: chunk.toolName, args: previewArgs(chunk.input) };
  }
  if (type === 'tool-output-available') {
    return { type: 'tool-result', ...ofCall, output: previewArgs(chunk.output), errorText: '' };
  }
  return type === 'tool-output-error'
    ? { type: 'tool-result', ...ofCall, output: '', errorText: chunk.errorText }
    : null;
}
