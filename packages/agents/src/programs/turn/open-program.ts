// Starts the program of a turn and opens, or finds again, its own conversation.
import { existsSync } from 'node:fs';
import type { InitializeResponse, McpServer } from '@agentclientprotocol/sdk';
import { isObject, textField } from '@corvelane/protocol';
import { parseModelRef } from '@corvelane/protocol/model/agents/models';
import { effectiveFolders } from '../../tools/reach/access.ts';
import { DEFAULT_MODEL } from '../installed/catalogs.ts';
import { startAgent, type AgentHooks, type StartedAgent } from '../session/connection.ts';
import { untilOpened } from '../session/deadlines.ts';
import { answerPermission } from '../session/permissions.ts';
import type { Handed } from './handed-prompt.ts';
import { openSession, type OpenSession } from './open-session.ts';
import { startToolServer, type ToolServer } from './tool-server.ts';
import { TurnFailure } from './turn-end.ts';
import type { ExternalTurn } from './turn-state.ts';

interface OpenProgram {
  readonly agent: StartedAgent;
  readonly init: InitializeResponse;
  readonly session: OpenSession;
}

/** `asking`: the connector tools that wait for the person. */
export async function openProgram(
  turn: ExternalTurn,
  { offered, systemPrompt }: Handed,
  asking: ReadonlySet<string>,
): Promise<OpenProgram> {
  const { run, identity, setup, vendor, host, agentId, deadline, mirror } = turn;
  const { paths, nodeExecPath, workspaceRoot, appVersion } = host;
  const executable = await executableOf(turn);
  // The tool server must run before the program does, because its addresses and its bearer go into
  // the session request further down. The handler for its calls feeds the same mirror as the
  // program's updates, so one message gathers both.
  const server = await startToolServer(offered, {
    runId: run.id,
    asking,
    onToolCall: (call) => mirror.recordOwnToolCall(call),
    onError: ({ message }) => setup.files.warn(`A tool request could not be answered: ${message}`),
  });
  // Put on the turn at once, as the agent and the folders are later, so whoever holds the turn can
  // still reach the server when a later step throws.
  turn.server = server;
  // The permission hook reads this same set to tell the turn's own servers from others, so it is
  // filled before the program starts and can ask.
  for (const { name } of server.servers) turn.serverNames.add(name);

  const opening = untilOpened(deadline);
  // An object and not a plain boolean: the hooks are built before there is a session, and must see
  // the flag change when an earlier session is loaded.
  const news = { repeated: false };
  const adapterEntry = host.adapterEntry(agentId);
  const start = vendor.spawn({ executable, adapterEntry, paths, nodeExecPath, systemPrompt });
  const agent = await startAgent(start, opening.signal, hooksOf(turn, news));
  turn.agent = agent;
  const init = await agent.initialize(appVersion);

  const spaces = effectiveFolders(setup.context);
  const folders = await vendor.sessionFolders({ spaces, workspaceRoot, paths, sessionKey: identity.threadId });
  turn.folders = folders;
  const { cwd, additionalDirectories } = folders;
  turn.reads.cwd = cwd;
  // A reference that cannot be parsed counts as the default model. For the default no model is
  // requested from the session, so the program then chooses for itself.
  const modelId = parseModelRef(identity.modelRef)?.modelId ?? DEFAULT_MODEL.id;
  const _meta = vendor.sessionMeta({ systemPrompt, maxSteps: turn.caps.maxSteps, modelId });
  const wish = { cwd, additionalDirectories, mcpServers: serversOf(server), ...(_meta && { _meta }) };
  const stored = identity.meta?.external;
  // Goes on with the stored session only if the same agent made it, since another program could
  // not know its id. With null, a new session is opened straight away.
  const session = await openSession(agent, init, wish, {
    stored: stored?.agentId === agentId ? stored : null,
    model: modelId === DEFAULT_MODEL.id ? undefined : { configId: vendor.modelConfigId, value: modelId },
    modelChanged: identity.meta?.modelRef !== identity.modelRef,
    signal: opening.signal,
    onRepeating: (repeats) => (news.repeated = repeats),
  });
  // Reached only once a session is open; every wait before it, in starting the agent or opening
  // the session, was given the opening signal.
  opening.opened();
  await noteSession(turn, session, init);
  return { agent, init, session };
}

/**
 * A path whose file is gone counts as not installed, just like no path at all, so the turn fails
 * with a sentence for the person and not with an error from the spawn.
 */
async function executableOf({ host, agentId, label }: ExternalTurn): Promise<string> {
  const executable = await host.executableFor(agentId);
  if (executable && existsSync(executable)) return executable;
  const missing = `${label} is not installed. Open Settings → AI providers to install it.`;
  throw new TurnFailure('agent_missing', missing);
}

const serversOf = ({ servers, bearer }: ToolServer): McpServer[] =>
  servers.map((server) => ({
    type: 'http',
    ...server,
    headers: [{ name: 'Authorization', value: `Bearer ${bearer}` }],
  }));

function hooksOf(turn: ExternalTurn, news: { readonly repeated: boolean }): AgentHooks {
  const { params, vendor, mirror, spend, serverNames, refusedEdits, reads, stopAtBudget } = turn;
  const { approvedDomains = [] } = params;
  return {
    onUpdate(notification) {
      // Loading an earlier session sends its old updates again. They are dropped whole, or old
      // answers would appear in this turn's message and old reads among its sources.
      if (news.repeated) return;
      const { update } = notification;
      if (update.sessionUpdate === 'tool_call' || update.sessionUpdate === 'tool_call_update') reads.noteOwn(update);
      mirror.apply(notification);
      if (spend.knownOverBudget) stopAtBudget();
    },
    onPermission: (request) =>
      answerPermission(request, {
        vendor,
        approvedDomains,
        // A frame may name its server, while a later one may carry only the call's id. So both
        // lookups are handed over: this one by the frame, the next by what the mirror remembered.
        ownServerOf: (frame) => vendor.ownServerOf(frame, serverNames),
        ownServerOfCall: mirror.ownServerOfCall,
        onRefusedEdit: (edit) => void refusedEdits.push(edit),
      }),
    readTextFile: reads.read,
    onAuthStatus(status) {
      if (isObject(status) && textField(status['authStatus'], 'kind') === 'none') turn.signedOut = true;
    },
  };
}

/** The next turn finds its way back by this, however this one ends. */
async function noteSession(turn: ExternalTurn, session: OpenSession, init: InitializeResponse): Promise<void> {
  const { params, identity, agentId, host, spend } = turn;
  const { sessionId, resumed } = session;
  // The version that the program gave on initialize wins, then the installed one in the host's
  // state, then an empty string.
  const adapterVersion = init.agentInfo?.version ?? (await host.state.entry(agentId)).installed?.version ?? '';
  turn.session = session;
  if (resumed) spend.sessionCostBefore = resumed.costUsdCumulative;
  // The order matters: what was kept of a resumed session comes first, and the fields of this turn
  // overwrite it. For a new session `resumed` is null, which spreads to nothing, so no earlier
  // cost is written under the new id.
  await params.store.patchMeta(identity.threadId, {
    external: { ...resumed, agentId, host: 'device', sessionId, adapterVersion },
  });
}
