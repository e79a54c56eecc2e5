// Waits for a program, none of which may last for ever.
import type { ClientContext, PromptRequest, PromptResponse } from '@agentclientprotocol/sdk';

/** How long a program may take to end a turn that it was told to stop. */
const CANCEL_GRACE_MS = 5_000;

class DeadlineError extends Error {
  override readonly name = 'DeadlineError';
  readonly code = 'deadline';
  constructor(method: string) {
    super(`${method} did not answer before the run's time limit`);
  }
}

class CancelIgnoredError extends Error {
  override readonly name = 'CancelIgnoredError';
  readonly code = 'cancel_ignored';
  constructor() {
    super('the agent did not end its turn after we cancelled it');
  }
}

/** Stops waiting when the deadline comes. The work itself goes on, and what it answers later is dropped. */
export async function withDeadline<T>(method: string, work: Promise<T>, deadline: AbortSignal): Promise<T> {
  const late = Promise.withResolvers<never>();
  const end = (): void => late.reject(new DeadlineError(method));
  deadline.addEventListener('abort', end, { once: true });
  if (deadline.aborted) end();
  try {
    return await Promise.race([late.promise, work]);
  } finally {
    deadline.removeEventListener('abort', end);
  }
}

/** Some programs count what a turn used, beyond what the protocol settled. */
export interface PromptAnswer extends PromptResponse {
  readonly usage?: {
    readonly inputTokens: number;
    readonly outputTokens: number;
    readonly cachedReadTokens?: number | null;
    readonly cachedWriteTokens?: number | null;
    readonly thoughtTokens?: number | null;
  } | null;
}

/**
 * Sends a prompt, which the deadline cancels: the program then has a moment to end its turn in order. `onAbandoned`
 * hears why a turn failed that was given up before.
 */
export async function promptWithDeadline(
  agent: Pick<ClientContext, 'request' | 'notify'>,
  prompt: PromptRequest,
  deadline: AbortSignal,
  { graceMs = CANCEL_GRACE_MS, onAbandoned }: { graceMs?: number; onAbandoned?: (message: string) => void } = {},
): Promise<PromptAnswer> {
  const ignored = Promise.withResolvers<never>();
  let grace: NodeJS.Timeout | undefined;
  let abandoned = false;
  const cancel = (): void => {
    agent.notify('session/cancel', { sessionId: prompt.sessionId }).catch(() => undefined);
    grace = setTimeout(() => {
      abandoned = true;
      ignored.reject(new CancelIgnoredError());
    }, graceMs).unref();
  };
  const answer = agent.request('session/prompt', prompt);
  answer.catch((error: Error) => abandoned && onAbandoned?.(error.message));
  deadline.addEventListener('abort', cancel, { once: true });
  if (deadline.aborted) cancel();
  try {
    return await Promise.race([answer, ignored.promise]);
  } finally {
    deadline.removeEventListener('abort', cancel);
    clearTimeout(grace);
  }
}

/**
 * Ends a program that does not get as far as a session in time. From then on the deadline only cancels its turn, so that
 * it can end that in order.
 */
export function untilOpened(deadline: AbortSignal): { readonly signal: AbortSignal; opened(): void } {
  const opening = new AbortController();
  const end = (): void => opening.abort(deadline.reason);
  deadline.addEventListener('abort', end, { once: true });
  if (deadline.aborted) end();
  return { signal: opening.signal, opened: () => deadline.removeEventListener('abort', end) };
}
