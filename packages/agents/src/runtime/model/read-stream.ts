import { reasonOf } from '@corvelane/storage';
import { toUIMessageStream, type TextStreamPart, type ToolSet, type UIMessage } from 'ai';
import type { AgentRunEvent } from '../run/run-events.ts';
import type { PartialReply } from '../turn/answer/partial-reply.ts';
import { runEventOf } from './stream-events.ts';

export interface StreamedReply {
  /** The reply as far as it came, or the extended message that the turn went on with. */
  readonly message: UIMessage;
  readonly text: string;
  /** The stream ended before the model did. */
  readonly cutOff: boolean;
}

/** Passes the model's stream on as events and puts its reply together. Fails with the error that the stream reports. */
export async function readStream(
  stream: ReadableStream<TextStreamPart<ToolSet>>,
  {
    tools,
    run,
    extended,
    partial,
    onEvent,
  }: {
    tools: ToolSet;
    run: { runId: string; threadId: string };
    extended: UIMessage | undefined;
    partial: PartialReply;
    onEvent: ((event: AgentRunEvent) => void) | undefined;
  },
): Promise<StreamedReply> {
  let failure: { error: unknown } | undefined;
  let message: UIMessage | undefined;
  const chunks = toUIMessageStream({
    stream,
    tools,
    originalMessages: extended ? [extended] : [],
    generateMessageId: () => partial.id,
    // The transcript must tell of a failed call what the model was told of it.
    redactToolErrors: false,
    onError(error) {
      failure ??= { error };
      return reasonOf(error);
    },
    onStepEnd: ({ responseMessage }) => partial.endStep(responseMessage),
    onEnd: ({ responseMessage }) => void (message = responseMessage),
  });
  const text: string[] = [];
  const inputChars = new Map<string, number>();
  let cutOff = false;
  for await (const chunk of chunks) {
    if (chunk.type === 'error') throw failure ? failure.error : new Error(chunk.errorText);
    if (chunk.type === 'abort') cutOff = true;
    if (chunk.type === 'text-delta') {
      text.push(chunk.delta);
      partial.addText(chunk.delta);
    }
    const event = runEventOf(chunk, run, inputChars);
    if (event) onEvent?.(event);
  }
  if (!message) throw new Error('The model ended without a reply.');
  return { message, text: text.join(''), cutOff };
}
