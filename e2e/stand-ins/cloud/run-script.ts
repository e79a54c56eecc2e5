// What a cloud run does, told in steps instead of by a model.
import { setTimeout as pause } from 'node:timers/promises';
import type { RunErrorKind } from '@corvelane/protocol/model/threads/runs';
import { randomId } from '@corvelane/protocol/util/random-id';
import { write } from './content.ts';
import { proposeChange } from './proposals.ts';
import type { CloudRun } from './runs.ts';
import type { Cloud } from './state.ts';

interface Failure {
  fail: string;
  kind?: RunErrorKind;
}

export type RunStep =
  | { text: string }
  | { reasoning: string }
  | { tool: string; input?: object; output: string | object }
  /** Leaves a question for the person; the answer starts the next run. */
  | { ask: string; options?: string[] }
  /** Writes a page, such as "Data/Notes/Monday.md", at once or as a change that waits for the person. */
  | { write: string; content: string }
  | { propose: string; content: string }
  /** Milliseconds, or what has to happen first. */
  | { wait: number | (() => unknown) }
  /** Any server-sent event, however wrong. */
  | { event: string; data: string }
  /** "cut" closes the streams that devices follow; "silent" leaves them open, and nothing more comes. */
  | { streams: 'cut' | 'silent' }
  | Failure;

type Part = Record<string, unknown>;

/** Gives the parts of the reply, and the failure that ended the run. */
export async function perform(
  cloud: Cloud,
  run: CloudRun,
  steps: readonly RunStep[],
): Promise<{ parts: Part[]; failure?: Failure }> {
  const parts: Part[] = [{ type: 'step-start' }];
  for (const step of steps) {
    if (run.stop.signal.aborted) break;
    if ('fail' in step) return { parts, failure: step };
    const part = await take(cloud, run, step);
    if (part) parts.push(part);
  }
  return { parts };
}

async function take(cloud: Cloud, run: CloudRun, step: Exclude<RunStep, Failure>): Promise<Part | undefined> {
  const { stream, workspace, actor, stop } = run;
  const { id: runId, threadId, agentId } = run.record;
  if ('text' in step) {
    for (const text of step.text.match(/\S+\s*|\s+/g) ?? []) {
      stream.tell({ type: 'run.text', runId, threadId, agentId, text });
    }
    return { type: 'text', text: step.text, state: 'done' };
  }
  if ('reasoning' in step) {
    stream.tell({ type: 'run.reasoning', runId, threadId, agentId, text: step.reasoning });
    return { type: 'reasoning', text: step.reasoning, state: 'done' };
  }
  if ('tool' in step) {
    const { tool: name, input = {}, output } = step;
    const callId = randomId('call_');
    for (const args of ['', JSON.stringify(input)]) {
      stream.tell({ type: 'run.tool', runId, threadId, agentId, callId, name, args });
    }
    const told = typeof output === 'string' ? output : JSON.stringify(output);
    stream.tell({ type: 'run.toolResult', runId, threadId, callId, output: told, errorText: '' });
    return { type: `tool-${name}`, toolCallId: callId, state: 'output-available', input, output };
  }
  if ('ask' in step) {
    const { ask: question, options = [] } = step;
    const call = { toolCallId: randomId('call_'), approval: { id: randomId('ask_') } };
    return { type: 'tool-ask_user', ...call, state: 'approval-requested', input: { question, options } };
  }
  if ('write' in step) await write(cloud, workspace, { path: step.write, content: step.content, actor });
  else if ('propose' in step) proposeChange(cloud, run, step.propose, step.content);
  else if ('event' in step) stream.send(step.event, step.data);
  else if ('streams' in step) stream.leave(step.streams);
  else if (typeof step.wait === 'number') await pause(step.wait, undefined, stop).catch(() => undefined);
  else await step.wait();
  return undefined;
}
