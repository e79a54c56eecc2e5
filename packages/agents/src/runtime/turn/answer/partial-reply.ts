import { createIdGenerator, type UIMessage } from 'ai';

const newMessageId = createIdGenerator({ prefix: 'msg', size: 16 });

/** A reply as far as it came: the steps that are done, and the words since. */
export class PartialReply {
  readonly id = newMessageId();
  readonly #grown: () => void;
  #steps: UIMessage | undefined;
  #text = '';

  constructor(begun: UIMessage | undefined, grown: () => void) {
    this.#steps = begun;
    this.#grown = grown;
  }

  /** Nothing while it says nothing. */
  get message(): UIMessage | undefined {
    if (!this.#text) return this.#steps;
    const { parts, ...steps } = this.#steps ?? { id: this.id, role: 'assistant' as const, parts: [] };
    return { ...steps, parts: [...parts, { type: 'text', text: this.#text }] };
  }

  addText(text: string): void {
    this.#text += text;
    this.#grown();
  }

  endStep(steps: UIMessage): void {
    this.#steps = steps;
    this.#text = '';
    this.#grown();
  }
}
