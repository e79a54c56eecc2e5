// What a run has sent so far, in the order in which it arrived. Every change answers a new list.
interface TextPart {
  kind: 'text';
  text: string;
}

export interface ReasoningPart {
  kind: 'reasoning';
  text: string;
  receivedAt: number;
}

export interface ToolPart {
  kind: 'tool';
  callId: string;
  name: string;
  args: string;
  state: 'running' | 'done' | 'error';
  output: string;
  errorText: string;
  receivedAt: number;
  /** How much of its input the model has written. */
  inputChars: number;
  progress: string;
}

export type LivePart = TextPart | ReasoningPart | ToolPart;
type Parts = readonly LivePart[];

export function withText(parts: Parts, text: string): Parts {
  const last = parts.at(-1);
  if (last?.kind !== 'text') return [...parts, { kind: 'text', text }];
  return [...parts.slice(0, -1), { ...last, text: last.text + text }];
}

export function withReasoning(parts: Parts, text: string, receivedAt: number): Parts {
  const last = parts.at(-1);
  if (last?.kind !== 'reasoning') return [...parts, { kind: 'reasoning', text, receivedAt }];
  return [...parts.slice(0, -1), { ...last, text: last.text + text }];
}

export const withCall = (parts: Parts, callId: string, change: Partial<ToolPart>): Parts =>
  parts.map((part) => (part.kind === 'tool' && part.callId === callId ? { ...part, ...change } : part));

/** A call is announced when it begins, and again when its arguments are complete. */
export function withTool(parts: Parts, call: Pick<ToolPart, 'callId' | 'name' | 'args' | 'receivedAt'>): Parts {
  const { callId, name, args } = call;
  if (parts.some((part) => part.kind === 'tool' && part.callId === callId)) {
    return withCall(parts, callId, { name, args });
  }
  const begun = { state: 'running', output: '', errorText: '', inputChars: 0, progress: '' } as const;
  return [...parts, { kind: 'tool', ...call, ...begun }];
}
