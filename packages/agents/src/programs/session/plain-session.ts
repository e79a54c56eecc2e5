// A short conversation with a program that is given nothing of the workspace.
import type { SessionConfigOption, SessionNotification } from '@agentclientprotocol/sdk';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import type { ExternalAgentsHost } from '../installed/host.ts';
import { vendorFor } from '../vendors/index.ts';
import { startAgent, type AgentHooks, type StartedAgent } from './connection.ts';
import { promptWithDeadline, untilOpened, withDeadline, type PromptAnswer } from './deadlines.ts';

export interface InstalledProgram {
  readonly agentId: ExternalAgentId;
  readonly executable: string;
  readonly host: Pick<ExternalAgentsHost, 'paths' | 'nodeExecPath' | 'adapterEntry'>;
}

/**
 * A running conversation as `use` sees it. It holds good until the promise of `use` settles,
 * because the program is closed right after that.
 */
export interface PlainSession {
  readonly agent: StartedAgent;
  readonly configOptions: readonly SessionConfigOption[];
  readonly ask: (text: string) => Promise<PromptAnswer>;
  /** All that the program answered so far. */
  readonly said: () => string;
}

interface Wish {
  readonly sessionKey: string;
  readonly systemPrompt: string;
  readonly deadline: AbortSignal;
  readonly onPermission: AgentHooks['onPermission'];
}

/** The program has ended, and what it was given is gone, before this answers. */
export async function inPlainSession<T>(
  { agentId, executable, host }: InstalledProgram,
  { sessionKey, systemPrompt, deadline, onPermission }: Wish,
  use: (session: PlainSession) => Promise<T>,
  failed: (error: unknown, agent: StartedAgent | undefined) => T,
): Promise<T> {
  // What is set up before the `try` has no agent yet, so an error here rejects the call instead of
  // going to `failed`.
  const { paths, nodeExecPath } = host;
  const vendor = vendorFor(agentId);
  const adapterEntry = host.adapterEntry(agentId);
  const start = vendor.spawn({ executable, adapterEntry, paths, nodeExecPath, systemPrompt });
  // `dispose` is taken out because the rest is spread into the `session/new` request.
  const { dispose, ...folders } = await vendor.sessionFolders({ workspaceRoot: start.cwd, paths, sessionKey });
  const meta = vendor.sessionMeta({ systemPrompt, maxSteps: 1 });
  // Until `opened()` is called, the deadline aborts this signal, which both the start and the wait
  // for `session/new` use.
  const opening = untilOpened(deadline);
  const said: string[] = [];
  // Declared outside the `try` so that the failure handler and the clean-up can reach it. It stays
  // undefined when the start itself fails.
  let agent: StartedAgent | undefined;
  try {
    agent = await startAgent(start, opening.signal, {
      // Updates without reply text add an empty string, which leaves the joined reply unchanged.
      onUpdate: ({ update }) => void said.push(saidIn(update)),
      onPermission,
    });
    const { connection, initialize } = agent;
    await initialize();
    const asked = connection.request('session/new', { ...folders, mcpServers: [], ...(meta && { _meta: meta }) });
    const { sessionId, configOptions } = await withDeadline('session/new', asked, opening.signal);
    // From here the deadline must no longer abort the opening signal, since `ask` answers to the
    // deadline itself and gives the program time to end its turn.
    opening.opened();
    return await use({
      agent,
      configOptions: configOptions ?? [],
      ask: (text) => promptWithDeadline(connection, { sessionId, prompt: [{ type: 'text', text }] }, deadline),
      said: () => said.join(''),
    });
  } catch (error) {
    // An error from the start, the session or `use` becomes an ordinary result here.
    return failed(error, agent);
  } finally {
    // Needed for a failure before the session opened. A second call does nothing.
    opening.opened();
    // The program is closed before its folders are disposed of, as it may still use them while it
    // runs.
    await agent?.close();
    await dispose?.();
  }
}

/** The text that an update adds to the program's reply. */
const saidIn = (update: SessionNotification['update']): string =>
  update.sessionUpdate === 'agent_message_chunk' && update.content.type === 'text' ? update.content.text : '';
