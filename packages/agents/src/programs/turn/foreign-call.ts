// A tool call that a program makes of a tool of its own, put together from the frames in which it tells of it.
import type { ToolCallUpdate } from '@agentclientprotocol/sdk';
import { isObject } from '@corvelane/protocol';
import { previewArgs } from '../../runtime/model/preview.ts';

/** What such a call is told by in the conversation and to the windows; its kind follows. */
const FOREIGN_TOOL_PREFIX = 'external:';

const MIRRORED_TEXT_CHARS = 20_000;

/** News for the windows, without the ids that say of which call. */
export type CallNews =
  | { type: 'tool'; name: string; args: string }
  | { type: 'tool-progress'; title: string }
  | { type: 'tool-result'; output: string; errorText: string };

export class ForeignCall {
  readonly #id: string;
  #title = '';
  #kind: string = 'other';
  #status: string = 'pending';
  #content: readonly unknown[] = [];
  #locations: readonly unknown[] = [];
  #rawInput: unknown;
  #rawOutput: unknown;
  #frames = 0;
  #argsTold = false;

  constructor(id: string) {
    this.#id = id;
  }

  /** Takes in the next frame and answers what is new for the windows. */
  add(frame: ToolCallUpdate): CallNews[] {
    const [title, ended, first] = [this.#title, this.#ended, this.#frames === 0];
    this.#merge(frame);
    const news: CallNews[] = [];
    if (first) news.push({ type: 'tool', name: this.#name, args: this.#title && previewArgs({ title: this.#title }) });
    else if (!this.#ended && this.#title !== title) news.push({ type: 'tool-progress', title: this.#title });
    if (!this.#argsTold && this.#inputIsKnown) {
      this.#argsTold = true;
      const input = isObject(this.#rawInput) ? this.#rawInput : { rawInput: this.#rawInput };
      news.push({ type: 'tool', name: this.#name, args: previewArgs({ title: this.#title, ...input }) });
    }
    if (this.#ended && !ended) {
      const failed = this.#status === 'failed';
      const output = failed ? '' : previewArgs(this.#output);
      news.push({ type: 'tool-result', output, errorText: failed ? this.#errorText : '' });
    }
    return news;
  }

  /** As the conversation keeps it. */
  part(): Record<string, unknown> {
    const input = { title: this.#title, rawInput: capped(this.#rawInput) };
    const call = { type: 'dynamic-tool', toolName: this.#name, toolCallId: this.#id, input };
    if (this.#status === 'completed') return { ...call, state: 'output-available', output: this.#output };
    if (this.#status === 'failed') return { ...call, state: 'output-error', errorText: this.#errorText };
    return { ...call, state: 'input-available' };
  }

  /** A call that has ended stays so, and a late frame takes nothing away from it. */
  #merge({ title, kind, status, content, locations, rawInput, rawOutput }: ToolCallUpdate): void {
    const ended = this.#ended;
    this.#frames += 1;
    this.#title = title ?? this.#title;
    this.#kind = kind ?? this.#kind;
    if (content && !(ended && content.length === 0)) this.#content = content;
    if (locations && !(ended && locations.length === 0)) this.#locations = locations;
    this.#rawInput = rawInput ?? this.#rawInput;
    this.#rawOutput = rawOutput ?? this.#rawOutput;
    if (status && !ended) this.#status = status;
  }

  get #ended(): boolean {
    return this.#status === 'completed' || this.#status === 'failed';
  }

  get #name(): string {
    return FOREIGN_TOOL_PREFIX + this.#kind;
  }

  /** Some programs tell the input with a later frame, and some never. */
  get #inputIsKnown(): boolean {
    if (isObject(this.#rawInput)) return Object.keys(this.#rawInput).length > 0;
    return this.#rawInput !== undefined || (this.#frames > 1 && this.#title !== '');
  }

  get #output(): object {
    return {
      title: this.#title,
      kind: this.#kind,
      status: this.#status,
      content: this.#content.map(withCappedText),
      locations: this.#locations,
      rawOutput: capped(this.#rawOutput),
    };
  }

  get #errorText(): string {
    const texts = this.#content.map(withCappedText).flatMap((entry) => textOfEntry(entry) ?? []);
    return texts.join('\n') || this.#title;
  }
}

function textOfEntry(entry: unknown): string | undefined {
  const content = isObject(entry) && entry['type'] === 'content' ? entry['content'] : undefined;
  return isObject(content) && typeof content['text'] === 'string' ? content['text'] : undefined;
}

function withCappedText(entry: unknown): unknown {
  const text = textOfEntry(entry);
  if (text === undefined || text.length <= MIRRORED_TEXT_CHARS) return entry;
  const more = text.length - MIRRORED_TEXT_CHARS;
  const kept = `${text.slice(0, MIRRORED_TEXT_CHARS)}… [${more} more characters not kept]`;
  return { type: 'content', content: { type: 'text', text: kept } };
}

function capped(raw: unknown): unknown {
  const { length } = JSON.stringify(raw) ?? '';
  return length > MIRRORED_TEXT_CHARS ? { notKept: `${length} characters` } : raw;
}
