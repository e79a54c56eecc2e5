// The part of a program's turn that may fail in any way: the program is started, asked, listened to and ended.
import { existsSync } from 'node:fs';
import type { ContentBlock, InitializeResponse, McpServer, StopReason } from '@agentclientprotocol/sdk';
import { isObject, textField } from '@corvelane/protocol';
import { parseModelRef } from '@corvelane/protocol/model/agents/models';
import { reasonOf } from '@corvelane/storage';
import { chatApprovals } from '../../runtime/calls/chat-approvals.ts';
import { threadLineage } from '../../runtime/run/run-record.ts';
import { storeMessage } from '../../runtime/turn/store-message.ts';
import { DEFAULT_MODEL } from '../catalogs.ts';
import { startAgent, type AgentHooks, type StartedAgent } from '../connection.ts';
import { promptWithDeadline, untilOpened } from '../deadlines.ts';
import { classifyExternalError, failureMessage, messageOfFailure, warnAdapterTail } from '../failures.ts';
import { answerPermission } from '../permissions.ts';
import type { SessionFolders } from '../vendors/vendor.ts';
import { fileBlocks } from './file-blocks.ts';
import { handedTo, questionOf, type Question } from './handed-prompt.ts';
import { openSession, type OpenSession } from './open-session.ts';
import { transcriptReplay } from './replay.ts';
import { settleCards } from './settle-cards.ts';
import { startToolServer, type ToolServer } from './tool-server.ts';
import { endByBudget, endWith, retelling, stopMessage, TurnFailure } from './turn-end.ts';
import type { ExternalTurn } from './turn-state.ts';

/** What lives for one turn only. */
interface InUse {
  server?: ToolServer;
  agent?: StartedAgent;
  folders?: SessionFolders;
}

/** Notes on the run how it ended. Nothing that it started is left when it answers. */
export async function converse(turn: ExternalTurn): Promise<void> {
  const inUse: InUse = {};
  try {
    endAsTold(turn, await talk(turn, inUse), inUse);
  } catch (error) {
    endAsFailed(turn, error, inUse);
  }
  await putAway(turn, inUse);
}

async function talk(turn: ExternalTurn, inUse: InUse): Promise<StopReason> {
  const { params, identity, setup, run, waiting, vendor, host, agentId, label, deadline, spend } = turn;
  const { store, persona } = params;
  const { threadId, meta } = identity;
  const { decisions } = setup;
  const approvedForChat = await chatApprovals(store, meta, decisions, waiting);
  await store.startRun(run, threadLineage(params));
  params.onEvent?.({ type: 'started', run: structuredClone(run) });
  const question = await questionOf(turn);
  const message = setup.continuing ? undefined : await storeMessage(params, turn);

  const executable = await host.executableFor(agentId);
  if (!executable || !existsSync(executable)) {
    const missing = `${label} is not installed. Open Settings → AI providers to install it.`;
    throw new TurnFailure('agent_missing', missing);
  }
  const { tools, offered, systemPrompt, addPrompt } = await handedTo(turn);
  const server = await startToolServer(offered, {
    runId: run.id,
    asking: connectorToolsAsking(turn, approvedForChat),
    onToolCall: (call) => turn.mirror.recordOwnToolCall(call),
    onError: ({ message: why }) => setup.files.warn(`A tool request could not be answered: ${why}`),
  });
  inUse.server = server;
  for (const { name } of server.servers) turn.serverNames.add(name);

  const { paths, nodeExecPath, workspaceRoot } = host;
  const opening = untilOpened(deadline);
  const news = { repeated: false };
  const start = vendor.spawn({
    executable,
    adapterEntry: host.adapterEntry(agentId),
    paths,
    nodeExecPath,
    systemPrompt,
  });
  const agent = await startAgent(start, opening.signal, hooksOf(turn, news));
  inUse.agent = agent;
  const init = await agent.initialize(host.appVersion);
  const folders = await vendor.sessionFolders({ spaces: persona.spaces, workspaceRoot, paths, sessionKey: threadId });
  inUse.folders = folders;
  const { cwd, additionalDirectories } = folders;
  const modelId = parseModelRef(identity.modelRef)?.modelId ?? DEFAULT_MODEL.id;
  const _meta = vendor.sessionMeta({ systemPrompt, maxSteps: turn.caps.maxSteps, modelId });
  const wish = { cwd, additionalDirectories, mcpServers: serversOf(server), ...(_meta && { _meta }) };
  const session = await openSession(agent, init, wish, {
    stored: meta?.external?.agentId === agentId ? meta.external : null,
    model:
      modelId === DEFAULT_MODEL.id
        ? undefined
        : { configId: vendor.modelConfigId, value: modelId, changed: meta?.modelRef !== identity.modelRef },
    signal: opening.signal,
    onRepeating: (repeats) => (news.repeated = repeats),
  });
  opening.opened();
  await noteSession(turn, session, init);

  const told = await settleCards({ store, threadId, decisions, tools, signal: deadline });
  const files = message ? await fileBlocks(message, setup.files, init.agentCapabilities?.promptCapabilities ?? {}) : [];
  const replay = session.lost === undefined ? '' : await retold(turn, session.lost, question);
  const asked = told.length > 0 ? told : [question.text];
  const ask = async (prompt: ContentBlock[]): Promise<StopReason> => {
    addPrompt(prompt);
    const answer = await promptWithDeadline(agent.connection, { sessionId: session.sessionId, prompt }, deadline, {
      onAbandoned: (why) => setup.files.warn(`${label} failed the turn it was already told to stop: ${why}`),
    });
    spend.addAnswer(answer);
    return answer.stopReason;
  };
  const stopReason = await ask([...[replay, ...asked].filter(Boolean).map(textBlock), ...files]);
  return needsRetelling(turn, stopReason) ? ask([textBlock(retelling(turn.refusedEdits))]) : stopReason;
}

/** For a program that has lost what was said before. */
async function retold(
  { params, identity, run, label, setup }: ExternalTurn,
  lost: unknown,
  question: Question,
): Promise<string> {
  const why = `${label} no longer has this conversation's session (${messageOfFailure(lost)})`;
  setup.files.warn(`${why}, so a new one started from the transcript.`);
  const messages = await params.store.readMessagesSinceDigest(identity.threadId);
  return transcriptReplay(messages, { runId: run.id, asksTrailing: question.isTrailing });
}

const textBlock = (text: string): ContentBlock => ({ type: 'text', text });

const serversOf = ({ servers, bearer }: ToolServer): McpServer[] =>
  servers.map((server) => ({
    type: 'http',
    ...server,
    headers: [{ name: 'Authorization', value: `Bearer ${bearer}` }],
  }));

function connectorToolsAsking(
  { params, setup }: ExternalTurn,
  approvedForChat: ReadonlySet<string>,
): ReadonlySet<string> {
  if (params.persona.trusted) return new Set();
  const asking = [...setup.connectorTools.approval].filter(
    ([name, rule]) => rule === 'ask' && !approvedForChat.has(name),
  );
  return new Set(asking.map(([name]) => name));
}

function hooksOf(turn: ExternalTurn, news: { readonly repeated: boolean }): AgentHooks {
  const { params, vendor, mirror, spend, serverNames, refusedEdits, reads, stopAtBudget } = turn;
  const { approvedDomains = [] } = params;
  return {
    onUpdate(notification) {
      if (news.repeated) return;
      mirror.apply(notification);
      if (spend.knownOverBudget) stopAtBudget();
    },
    onPermission: (request) =>
      answerPermission(request, {
        vendor,
        approvedDomains,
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
  const adapterVersion = init.agentInfo?.version ?? (await host.state.entry(agentId)).installed?.version ?? '';
  turn.session = session;
  if (resumed) spend.sessionCostBefore = resumed.costUsdCumulative;
  await params.store.patchMeta(identity.threadId, {
    external: { ...resumed, agentId, host: 'device', sessionId, adapterVersion },
  });
}

function needsRetelling(
  { vendor, deadline, spend, refusedEdits, caps }: ExternalTurn,
  stopReason: StopReason,
): boolean {
  if (!vendor.retellsRefusedEdits || stopReason !== 'cancelled' || deadline.aborted) return false;
  return refusedEdits.length > 0 && caps.maxSteps > 1 && !spend.overBudget;
}

function endAsTold(turn: ExternalTurn, stopReason: StopReason, inUse: InUse): void {
  const { run, setup, spend, budgetUsd, caps, label, refusedEdits, mirror } = turn;
  if (stopReason === 'cancelled' && setup.signal.aborted) run.status = 'cancelled';
  else if (budgetUsd !== undefined && spend.overBudget) endByBudget(run, budgetUsd);
  else if (stopReason === 'end_turn') run.status = 'succeeded';
  else {
    const kind = kindOf(turn, undefined, inUse, stopReason);
    endWith(run, kind, stopMessage({ kind, stopReason, caps, label, refusedEdits, replyText: mirror.text }));
  }
}

function endAsFailed(turn: ExternalTurn, error: unknown, inUse: InUse): void {
  const { run, setup, spend, budgetUsd, vendor } = turn;
  if (setup.signal.aborted) run.status = 'cancelled';
  else if (budgetUsd !== undefined && spend.knownOverBudget) endByBudget(run, budgetUsd);
  else if (error instanceof TurnFailure) endWith(run, error.kind, error.message);
  else endWith(run, kindOf(turn, error, inUse), failureMessage(vendor, error));
}

function kindOf(
  { vendor, deadline, agentId }: ExternalTurn,
  error: unknown,
  { agent, server }: InUse,
  stopReason?: string,
) {
  const exitedEarly = agent?.hasExited() ?? false;
  const kind = classifyExternalError(error, vendor, { stopReason, aborted: deadline.aborted, exitedEarly });
  warnAdapterTail(agentId, kind, agent?.stderrTail() ?? '', server?.bearer);
  return kind;
}

async function putAway({ label, setup }: ExternalTurn, { server, agent, folders }: InUse): Promise<void> {
  const closed = await Promise.allSettled([server?.close(), agent?.close()]);
  const disposed = await Promise.allSettled([folders?.dispose?.()]);
  for (const ended of [...closed, ...disposed]) {
    if (ended.status === 'fulfilled') continue;
    setup.files.warn(`${label} did not shut down cleanly: ${reasonOf(ended.reason)}`);
  }
}
