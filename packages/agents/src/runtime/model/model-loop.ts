import {
  smoothStream,
  ToolLoopAgent,
  type LanguageModel,
  type ModelMessage,
  type TextStreamPart,
  type ToolSet,
} from 'ai';
import { connectorPromptBlock } from '../../connectors/turn-connectors.ts';
import { tailTokens } from '../../context/budget.ts';
import { pruneToTail } from '../../context/tail.ts';
import { ANTHROPIC_CACHE_BREAKPOINT, cacheableInstructions } from '../../models/prompt-cache.ts';
import { downloadFor } from '../attachments/download.ts';
import { askingTools } from '../calls/chat-approvals.ts';
import type { LoopGuard } from '../calls/loop-guard.ts';
import { toolCallRepair } from '../calls/tool-call-repair.ts';
import { prefixesOf } from '../prepare/connectors.ts';
import { STALL_MS } from '../run/run-caps.ts';
import type { Turn } from '../turn/turn-state.ts';
import { answeringInTime } from './answering-in-time.ts';
import { opensWith } from './request-messages.ts';
import { hidingUnsentTools, type SentRequest } from './watched-model.ts';
import { WHOLE_HISTORY } from './whole-history.ts';
import { wholeWords } from './whole-words.ts';

export interface StepEnd {
  /** The model had more to do: it called tools, and none of them waits for the person. */
  readonly goesOn: boolean;
}

interface Loop {
  readonly model: LanguageModel;
  readonly tools: ToolSet;
  readonly guard: LoopGuard;
  readonly messages: ModelMessage[];
  readonly startsWithDigest: boolean;
  readonly pruning: boolean;
  onStep(step: StepEnd): void;
}

/** Lets the model work with its tools until it is done, has a question, or meets a limit. */
export async function streamModelLoop(turn: Turn, loop: Loop): Promise<ReadableStream<TextStreamPart<ToolSet>>> {
  const { setup, caps, meter, family, headers, params, identity } = turn;
  const { model, tools, guard, messages, pruning } = loop;
  const { loadedTools, prompt, connectorTools } = setup;
  const catalog = connectorPromptBlock(connectorTools);
  const instructions = [prompt.core, prompt.memory, catalog].filter(Boolean).join('\n\n');
  const costWith = meter.projectedCost();
  const tail = tailTokens(identity.info?.contextWindow);
  const left = Math.max(1, turn.deadline - Date.now());

  const silence = new AbortController();
  const watched = hidingUnsentTools(model, loadedTools.hides, (sent) =>
    meter.addRequest({
      sent: opensWith(messages) ? withoutOpener(sent) : sent,
      ...prompt,
      catalog,
      startsWithDigest: loop.startsWithDigest,
      connectors: prefixesOf(setup.connectors),
    }),
  );

  const agent = new ToolLoopAgent<never, ToolSet>({
    model: answeringInTime(watched, STALL_MS, () => silence.abort()),
    instructions: cacheableInstructions(family, instructions),
    tools,
    toolApproval: Object.fromEntries(askingTools(turn, turn.approvedForChat).map((name) => [name, 'user-approval'])),
    stopWhen: [
      ({ steps }) => steps.length >= caps.maxSteps,
      ({ steps }) => costWith(steps) >= caps.budgetUsd,
      () => guard.stop(),
    ],
    timeout: {
      totalMs: left,
      firstChunkMs: STALL_MS,
      chunkMs: STALL_MS,
      // A call that waits for a sub-agent may take as long as the run.
      toolMs: params.subagent ? STALL_MS : left,
    },
    experimental_download: downloadFor(setup.files),
    repairToolCall: toolCallRepair(loadedTools.load),
    prepareStep: async (step) => (pruning ? { messages: await pruneToTail(step.messages, tail) } : undefined),
    async onStepEnd(step) {
      meter.addStep(step);
      const asks = step.content.some(({ type }) => type === 'tool-approval-request');
      loop.onStep({ goesOn: step.finishReason === 'tool-calls' && !asks });
      await loadedTools.load(step.toolCalls.map(({ toolName }) => toolName).filter(loadedTools.hides));
    },
    // This family's client allows unknown models only short answers, in which no longer file could be written.
    ...(family === 'anthropic' && { maxOutputTokens: identity.info?.maxOutput }),
    // The stream reports both; the library would write them to the log as well.
    onError: () => undefined,
    onWarning: () => undefined,
    ...(headers && { headers: { ...headers } }),
    providerOptions: { ...WHOLE_HISTORY, ...(family === 'anthropic' && ANTHROPIC_CACHE_BREAKPOINT) },
    ...(params.approvalSecret && { experimental_toolApprovalSecret: params.approvalSecret }),
  });
  const { stream } = await agent.stream({
    messages,
    abortSignal: AbortSignal.any([setup.signal, silence.signal]),
    experimental_transform: smoothStream({ chunking: wholeWords, delayInMs: null }),
  });
  return stream;
}

/** The line before a digest counts with the conversation, so that the digest comes first. */
const withoutOpener = ({ messageChars: [opener = 0, first = 0, ...rest], ...sent }: SentRequest): SentRequest => ({
  ...sent,
  messageChars: [first, opener, ...rest],
});
