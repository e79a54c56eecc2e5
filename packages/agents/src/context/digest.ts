// Folds a long conversation into one message that stands for all before it.
import type { ThreadMessage, Usage } from '@corvelane/protocol';
import type { LanguageModel, ModelMessage } from 'ai';
import { WAITING_FOR_ANSWER, waitingCalls } from '../runtime/calls/waiting-calls.ts';
import { WHOLE_HISTORY } from '../runtime/model/whole-history.ts';
import { usageFromSdk } from '../runtime/run/usage.ts';
import { notesForUnanswered } from '../threads/messages/messages.ts';
import type { ThreadStore } from '../threads/store.ts';
import { tailTokens } from './budget.ts';
import { DIGEST_PROMPT, DIGEST_REQUEST } from './digest-prompt.ts';
import { pruneToTail } from './tail.ts';

interface DigestCall {
  readonly model: LanguageModel;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  readonly signal?: AbortSignal | undefined;
}

interface Compaction extends DigestCall {
  readonly store: ThreadStore;
  readonly threadId: string;
  readonly modelRef?: string | undefined;
  readonly contextWindow?: number | undefined;
  readonly toModelMessages: (stored: ThreadMessage[]) => Promise<ModelMessage[]>;
}

interface Compacted {
  readonly digest: string;
  readonly removedMessages: number;
  readonly usage: Usage;
}

/** Call it with the thread's lock held: a turn that ends meanwhile would store its messages a second time. */
export async function compactThread(compaction: Compaction): Promise<Compacted> {
  const { store, threadId, contextWindow, toModelMessages } = compaction;
  const stored = await store.readMessagesSinceDigest(threadId);
  // A question left behind a digest could never be answered, and nothing else may be said before it is.
  if (waitingCalls(stored).length > 0) throw new Error(WAITING_FOR_ANSWER);
  const messages = await pruneToTail(await toModelMessages(stored), tailTokens(contextWindow));
  const { text: digest, usage } = await writeDigest(notesForUnanswered(messages), compaction);
  await storeDigest(compaction, digest);
  return { digest, removedMessages: stored.length, usage };
}

async function writeDigest(
  messages: readonly ModelMessage[],
  { model, headers, signal }: DigestCall,
): Promise<{ text: string; usage: Usage }> {
  const { generateText } = await import('ai');
  const { text, usage } = await generateText({
    model,
    instructions: DIGEST_PROMPT,
    messages: [...messages, { role: 'user', content: DIGEST_REQUEST }],
    providerOptions: WHOLE_HISTORY,
    onWarning: () => undefined,
    ...(headers && { headers }),
    ...(signal && { abortSignal: signal }),
  });
  if (!text.trim()) throw new Error('the model wrote no summary');
  return { text: text.trim(), usage: usageFromSdk(usage) };
}

async function storeDigest({ store, threadId, modelRef }: Compaction, text: string): Promise<void> {
  // Counted in the transcript: the meta starts afresh when a first run was interrupted.
  const seqs = (await store.readMessages(threadId)).map(({ metadata }) => metadata?.digestSeq ?? 0);
  const digestSeq = 1 + Math.max(0, ...seqs);
  await store.appendMessage(threadId, {
    id: `digest-${digestSeq}`,
    role: 'assistant',
    parts: [{ type: 'text', text }],
    metadata: { digest: true, digestSeq, at: new Date().toISOString(), ...(modelRef && { modelRef }) },
  });
  await store.changeMeta(threadId, (meta) => {
    if (!meta) return null;
    const { digestFailedAtRun: _, ...kept } = meta;
    return { ...kept, compactionSeq: digestSeq, digestedAtRun: meta.runCount };
  });
}
