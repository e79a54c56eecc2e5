import type { InitializeResponse, NewSessionRequest, SessionConfigOption } from '@agentclientprotocol/sdk';
import type { ThreadExternal } from '@corvelane/protocol';
import type { StartedAgent } from '../session/connection.ts';
import { withDeadline } from '../session/deadlines.ts';

export interface OpenSession {
  readonly sessionId: string;
  /** What was kept of an earlier session that goes on. */
  readonly resumed: ThreadExternal | null;
  /** Why an earlier one does not. */
  readonly lost?: unknown;
}

interface Options {
  /** The conversation's earlier session with this program. */
  readonly stored: ThreadExternal | null;
  /** Absent: the program chooses. */
  readonly model?: { readonly configId: string; readonly value: string } | undefined;
  /** Since the conversation's last run. */
  readonly modelChanged: boolean;
  readonly signal: AbortSignal;
  /** Told around a time in which the program only repeats what was said before. */
  readonly onRepeating: (repeats: boolean) => void;
}

export async function openSession(
  { connection }: Pick<StartedAgent, 'connection'>,
  { agentCapabilities }: InitializeResponse,
  wish: NewSessionRequest,
  { stored, model, modelChanged, signal, onRepeating }: Options,
): Promise<OpenSession> {
  async function choose(sessionId: string, offered?: readonly SessionConfigOption[] | null): Promise<void> {
    if (!model || !offered?.some(({ id }) => id === model.configId)) return;
    const { configId, value } = model;
    const chosen = connection.request('session/set_config_option', { sessionId, configId, value });
    await withDeadline('session/set_config_option', chosen, signal);
  }

  async function goOn({ sessionId }: ThreadExternal): Promise<{ configOptions?: SessionConfigOption[] | null }> {
    const asked = { ...wish, sessionId };
    if (agentCapabilities?.sessionCapabilities?.resume) {
      return withDeadline('session/resume', connection.request('session/resume', asked), signal);
    }
    onRepeating(true);
    try {
      return await withDeadline('session/load', connection.request('session/load', asked), signal);
    } finally {
      onRepeating(false);
    }
  }

  let lost: unknown;
  if (stored) {
    try {
      const { configOptions } = await goOn(stored);
      // The session keeps its model, unless the person has chosen another one since.
      if (modelChanged) await choose(stored.sessionId, configOptions);
      return { sessionId: stored.sessionId, resumed: stored };
    } catch (error) {
      if (signal.aborted) throw error;
      lost = error;
    }
  }
  const { sessionId, configOptions } = await withDeadline(
    'session/new',
    connection.request('session/new', wish),
    signal,
  );
  await choose(sessionId, configOptions);
  return { sessionId, resumed: null, lost };
}
