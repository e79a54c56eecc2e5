// What a program says and does in a turn, as the conversation keeps it and as windows see it happen.
import type {
  ContentBlock,
  ContentChunk,
  SessionNotification,
  ToolCallUpdate,
  UsageUpdate,
} from '@agentclientprotocol/sdk';
import type { ThreadMessage } from '@corvelane/protocol';
import type { Usage } from '@corvelane/protocol/model/agents/costs';
import { ASK_USER_TOOL, READ_URL_TOOL } from '../../actions/derive.ts';
import { previewArgs } from '../../runtime/model/preview.ts';
import type { AgentRunEvent } from '../../runtime/run/run-events.ts';
import { addUsage, emptyUsage } from '../../runtime/run/usage.ts';
import type { PromptAnswer } from '../session/deadlines.ts';
import type { FoundTool, ToolCallFrame } from '../vendors/vendor.ts';
import { ForeignCall, type CallNews } from './foreign-call.ts';
import { loopToolName } from './offered-tools.ts';
import type { OwnToolCall } from './tool-server.ts';

interface MirrorOptions {
  readonly runId: string;
  readonly threadId: string;
  readonly costIsSessionTotal: boolean;
  /** Which of the turn's own servers a call is for. */
  readonly ownServerOf: (frame: ToolCallFrame) => string | null;
  readonly loadedToolsOf: (frame: ToolCallFrame) => FoundTool[] | null;
  readonly onEvent: (event: AgentRunEvent) => void;
}

type Part = Record<string, unknown>;
type TextKind = 'text' | 'reasoning';

const CUT_OFF = { state: 'output-error', errorText: 'The turn ended before this call did.' };

/** Hears two parties: the program, and the tool server that it calls. Calls of the turn's tools are told by the latter. */
export class SessionMirror {
  readonly parts: Part[] = [];
  /** The last that the program reported of its context, and of what it costs. */
  contextUsed: number | undefined;
  contextWindow: number | undefined;
  costUsd: number | undefined;
  /** The turn's names of tools that the program's own search loaded. */
  readonly loadedTools = new Set<string>();
  readonly #options: MirrorOptions;
  readonly #foreign = new Map<string, { call: ForeignCall; index: number }>();
  readonly #own = new Map<string, number>();
  /** The program's ids of calls that went to one of the turn's servers. Later frames may carry nothing but the id. */
  readonly #ownFrames = new Map<string, string>();
  #chunkMessageId: string | null | undefined;
  #startsNewPart = false;
  #usage: Usage | undefined;

  constructor(options: MirrorOptions) {
    this.#options = options;
  }

  /** What the program reported, or else the context that it filled. */
  get usage(): Usage {
    return this.#usage ?? { ...emptyUsage(), input: this.contextUsed ?? 0 };
  }

  get text(): string {
    return this.parts.flatMap(({ type, text }) => (type === 'text' ? [text] : [])).join('');
  }

  /** For the end of the turn, which nothing outlives. */
  message(metadata: ThreadMessage['metadata']): ThreadMessage {
    const parts = this.parts.map((part) => (part['state'] === 'input-available' ? { ...part, ...CUT_OFF } : part));
    return { id: `msg-${crypto.randomUUID()}`, role: 'assistant', parts, metadata };
  }

  ownServerOfCall = (toolCallId: string): string | null => this.#ownFrames.get(toolCallId) ?? null;

  /** News that is about the program alone leaves no trace. */
  apply({ update }: Pick<SessionNotification, 'update'>): void {
    const { sessionUpdate: kind } = update;
    if (kind === 'agent_message_chunk') {
      this.#addChunk('text', update);
      if (update.content.type === 'text') this.#emit({ type: 'text', text: update.content.text });
    } else if (kind === 'agent_thought_chunk') {
      const text = this.#addChunk('reasoning', update);
      if (text) this.#emit({ type: 'reasoning', text });
    } else if (kind === 'tool_call' || kind === 'tool_call_update') this.#addFrame(update);
    else if (kind === 'usage_update') this.#addFigures(update);
  }

  recordUsage(usage: Usage): void {
    this.#usage = addUsage(this.#usage ?? emptyUsage(), usage);
  }

  recordOwnToolCall({ callId, name, args, waits, outcome }: OwnToolCall): void {
    const part = ownPart({ callId, name, args, waits, outcome });
    const index = this.#own.get(callId);
    if (index === undefined) {
      this.#own.set(callId, this.#add(part));
      this.#emitOfCall(callId, { type: 'tool', name, args: previewArgs(args) });
      return;
    }
    this.parts[index] = part;
    if (!outcome) return;
    const [output, errorText] = 'output' in outcome ? [previewArgs(outcome.output), ''] : ['', outcome.errorText];
    this.#emitOfCall(callId, { type: 'tool-result', output, errorText });
  }

  #addFrame(frame: ToolCallUpdate): void {
    const { toolCallId } = frame;
    for (const found of this.#options.loadedToolsOf(frame) ?? []) this.loadedTools.add(loopToolName(found));
    const server = this.ownServerOfCall(toolCallId) ?? this.#options.ownServerOf(frame);
    if (server !== null) return void this.#ownFrames.set(toolCallId, server);

    const known = this.#foreign.get(toolCallId);
    const call = known?.call ?? new ForeignCall(toolCallId);
    const news = call.add(frame);
    if (known) this.parts[known.index] = call.part();
    else this.#foreign.set(toolCallId, { call, index: this.#add(call.part()) });
    for (const event of news) this.#emitOfCall(toolCallId, event);
  }

  #addFigures({ used, size, cost }: UsageUpdate): void {
    this.contextUsed = used;
    if (size > 0) this.contextWindow = size;
    if (cost?.currency !== 'USD') return;
    this.costUsd = cost.amount + (this.#options.costIsSessionTotal ? 0 : (this.costUsd ?? 0));
  }

  /** Answers the text that it adds. */
  #addChunk(kind: TextKind, { content, messageId }: ContentChunk): string {
    if (messageId !== this.#chunkMessageId) this.#startsNewPart = true;
    this.#chunkMessageId = messageId;
    if (content.type === 'image') {
      const { mimeType, data } = content;
      this.#add({ type: 'file', mediaType: mimeType, url: `data:${mimeType};base64,${data}` });
      return '';
    }
    const text = chunkText(content);
    const last = this.parts.at(-1);
    if (!this.#startsNewPart && last?.['type'] === kind) last['text'] = `${last['text'] as string}${text}`;
    else this.#add({ type: kind, text });
    return text;
  }

  /** Answers where the part stands. */
  #add(part: Part): number {
    this.#startsNewPart = false;
    return this.parts.push(part) - 1;
  }

  #emit(event: { type: TextKind; text: string }): void {
    const { runId, threadId, onEvent } = this.#options;
    onEvent({ ...event, runId, threadId });
  }

  #emitOfCall(callId: string, event: CallNews): void {
    const { runId, threadId, onEvent } = this.#options;
    onEvent({ ...event, runId, threadId, callId });
  }
}

function chunkText(content: ContentBlock): string {
  if (content.type === 'text') return content.text;
  if (content.type === 'resource_link') return `${content.title || content.name} (${content.uri})`;
  return `[unsupported content: ${content.type}]`;
}

/** Questions stand as the tools that ask them, by which the person is shown them. */
function ownPart({ callId, name, args, waits, outcome }: OwnToolCall): Part {
  const asked = waits && (name === ASK_USER_TOOL || name === READ_URL_TOOL);
  const tool = asked ? { type: `tool-${name}` } : { type: 'dynamic-tool', toolName: name };
  const call = { ...tool, toolCallId: callId, input: args };
  if (waits) return { ...call, state: 'approval-requested', approval: { id: callId } };
  if (!outcome) return { ...call, state: 'input-available' };
  return { ...call, state: 'output' in outcome ? 'output-available' : 'output-error', ...outcome };
}

/** What a prompt's answer says of its tokens. Cached ones are input, too. */
export function usageOfAnswer({ usage }: PromptAnswer): Usage | undefined {
  if (!usage) return undefined;
  const { inputTokens, outputTokens, cachedReadTokens, cachedWriteTokens, thoughtTokens } = usage;
  const [cacheRead, cacheWrite] = [cachedReadTokens ?? 0, cachedWriteTokens ?? 0];
  const input = inputTokens + cacheRead + cacheWrite;
  return { input, output: outputTokens, cacheRead, cacheWrite, ...(thoughtTokens && { reasoning: thoughtTokens }) };
}
