// The agent's side of the protocol, which plays the turns of a scenario.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { Readable, Writable } from 'node:stream';
import {
  agent,
  ndJsonStream,
  RequestError,
  type AgentContext,
  type McpServer,
  type PermissionOption,
  type PromptResponse,
  type RequestPermissionRequest,
  type ToolCallUpdate,
} from '@agentclientprotocol/sdk';
import { FILES, readJson, tell, writeJson, type ProgramName, type Scenario, type Step, type Turn } from './scenario.ts';

/**
 * What outlives the process: the texts said so far, kept by session id in a file so that a later
 * run can load the session again.
 */
interface Session {
  said: string[];
}

/**
 * The ids each program gives its answers. The allowing ones must begin with "allow", because
 * askPermission tells a yes by that. Kinds that are not listed use their own name as id.
 */
const OPTION_IDS: Readonly<Record<ProgramName, Partial<Record<PermissionOption['kind'], string>>>> = {
  'claude-agent': { allow_once: 'allow-once', reject_once: 'reject' },
  codex: { allow_once: 'allow_once', reject_once: 'decline' },
  'grok-build': { allow_once: 'allow-once', reject_once: 'reject-once' },
};

/**
 * Answers requests on stdin and stdout until the client closes the connection. What arrives is
 * noted in `folder` through `tell`, where it can be checked afterwards. An error thrown in a
 * request handler goes back to the client as the answer to that request.
 */
export async function serve(name: ProgramName, folder: string, scenario: Scenario): Promise<void> {
  // Ends before anything is read, so the client meets a program that dies without a word.
  if (scenario.initialize === 'exit') process.exit(3);
  const sessions = readJson<Record<string, Session>>(folder, FILES.sessions, {});
  // Held in memory only, since a client names its servers again when it creates, resumes or loads
  // a session.
  const servers = new Map<string, McpServer[]>();
  const cancelled = new Map<string, () => void>();

  function open(sessionId: string, request: { mcpServers?: McpServer[] }): void {
    tell(folder, 'session', { sessionId, ...request });
    servers.set(sessionId, request.mcpServers ?? []);
  }
  // Shared by resume and load. The attempt is noted before the check, so one for an unknown
  // session leaves a trace too.
  function reopen(how: string, request: { sessionId: string; mcpServers?: McpServer[] }): Session {
    tell(folder, how, request.sessionId);
    const session = sessions[request.sessionId];
    if (!session || scenario.forgets) throw RequestError.sessionNotFound(request.sessionId);
    open(request.sessionId, request);
    return session;
  }

  const connection = agent({ name })
    .onRequest('initialize', async ({ params }) => {
      tell(folder, 'initialize', params);
      // A promise that does not settle: the request has been noted, but its answer does not come.
      if (scenario.initialize === 'silent') await new Promise(() => undefined);
      // The scenario's capabilities are spread last and replace whole entries. Giving
      // `sessionCapabilities` there drops the `resume` set here unless it is repeated.
      return {
        protocolVersion: 1,
        agentInfo: { name, version: '9.9.9' },
        agentCapabilities: {
          loadSession: true,
          promptCapabilities: { image: true, embeddedContext: true },
          sessionCapabilities: { resume: {} },
          ...scenario.capabilities,
        },
      };
    })
    .onRequest('session/new', ({ params }) => {
      if (scenario.noSession) throw failure(scenario.noSession);
      // Counts what the file already holds, so with two known sessions the next is "session-3",
      // also after a restart. Sessions are not removed, which keeps the ids from repeating.
      const sessionId = `session-${Object.keys(sessions).length + 1}`;
      sessions[sessionId] = { said: [] };
      writeJson(folder, FILES.sessions, sessions);
      open(sessionId, params);
      return { sessionId, configOptions: [modelOption] };
    })
    .onRequest('session/resume', ({ params }) => {
      reopen('resume', params);
      return {};
    })
    .onRequest('session/load', async ({ params, client }) => {
      const { sessionId } = params;
      // Loading plays the old texts back, one after the other to keep their order, before the
      // request is answered. Resuming sends none of them.
      for (const text of reopen('load', params).said) await say(client, sessionId, text);
      return {};
    })
    .onRequest('session/set_config_option', ({ params }) => {
      tell(folder, 'set option', params);
      return { configOptions: [modelOption] };
    })
    .onNotification('session/cancel', ({ params }) => {
      tell(folder, 'cancel', params.sessionId);
      // Settles the promise of the latest prompt in this session. Before a first prompt there is
      // nothing to call, and a second call changes nothing.
      cancelled.get(params.sessionId)?.();
    })
    .onRequest('session/prompt', async ({ params, client }) => {
      const { sessionId, prompt } = params;
      tell(folder, 'prompt', prompt);
      // A block that is not text still leaves its line break: "/usage" with an image becomes
      // "/usage\n", which nextTurn no longer takes for the usage command.
      const text = prompt.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
      // Set up before the first step is played. A cancel that comes early is thus remembered, and
      // a later `wait` step ends at once.
      const cancel = new Promise<void>((resolve) => void cancelled.set(sessionId, resolve));
      const playing = { name, folder, client, sessionId, servers: servers.get(sessionId) ?? [], cancel };
      for (const step of nextTurn(folder, scenario, text).does) {
        const answer = await play(playing, step);
        if ('say' in step) sessions[sessionId]?.said.push(step.say);
        // The first step with an answer ends the turn, and the steps after it are not played.
        if (answer) return answer;
      }
      writeJson(folder, FILES.sessions, sessions);
      return { stopReason: 'end_turn' };
    })
    .connect(ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin) as ReadableStream<Uint8Array>));
  await connection.closed;
  if (!scenario.ignoresTerm) process.exit();
  // The timer keeps the process alive after its client has hung up, so it has to be ended from
  // outside.
  setInterval(() => undefined, 1_000);
}

/**
 * Picks the turn for a prompt: the usage command first, then the first turn whose `to` matches,
 * then the next one without `to`. Take turns A, B with `to: 'x'`, and C. The prompts "hi", "x",
 * "ho" and "hey" play A, B, C and then the plain "ok".
 */
function nextTurn(folder: string, { turns = [], usageReport }: Scenario, prompt: string): Turn {
  if (prompt === '/usage') return { does: [{ say: usageReport ?? '' }] };
  // The pattern may match anywhere in the prompt unless it has anchors of its own.
  const fitting = turns.find(({ to }) => to !== undefined && new RegExp(to).test(prompt));
  if (fitting) return fitting;
  // The count lies in a file, so a restarted program goes on with the next turn. Turns chosen by
  // `to` do not raise it.
  const played = readJson(folder, FILES.played, 0);
  writeJson(folder, FILES.played, played + 1);
  return turns.filter(({ to }) => to === undefined)[played] ?? { does: [{ say: 'ok' }] };
}

interface Playing {
  readonly name: ProgramName;
  readonly folder: string;
  readonly client: AgentContext;
  readonly sessionId: string;
  readonly servers: readonly McpServer[];
  /**
   * Belongs to one prompt and settles when the client cancels the session. The `wait` step is what
   * listens to it.
   */
  readonly cancel: Promise<void>;
}

/** Answers the end of the turn, when this step is it. */
async function play(playing: Playing, step: Step): Promise<PromptResponse | void> {
  // The key that a step has tells its kind, and what is left at the end is `end`. Whatever is
  // returned here ends the turn when it is truthy, so steps that go on must return nothing.
  const { folder, client, sessionId, cancel, servers } = playing;
  if ('say' in step) return say(client, sessionId, step.say);
  if ('update' in step) return client.notify('session/update', { sessionId, update: step.update });
  if ('call' in step) return callTool(playing, step.call, step.with);
  if ('ask' in step) {
    // The yes or no is dropped on purpose. Passed on, a `true` would be taken for the answer to
    // the whole prompt.
    await askPermission(playing, step.ask, step.offers);
    return undefined;
  }
  if ('read' in step) {
    const { read: path, line, limit } = step;
    // A refused read is noted like a successful one, so the turn continues either way.
    return note(folder, 'read', client.request('fs/read_text_file', { sessionId, path, line, limit }));
  }
  if ('write' in step) {
    return note(folder, 'write', client.request('fs/write_text_file', { sessionId, path: step.write, content: 'x' }));
  }
  // `void` drops the boolean that write returns, which would otherwise end the turn. The token is
  // the first header value of the first HTTP server, or empty when there is none.
  if ('complain' in step) return void process.stderr.write(`${step.complain.replace('$TOKEN', tokenOf(servers))}\n`);
  if ('spawn' in step) {
    const child = spawn(process.execPath, [join(import.meta.dirname, 'program.ts'), playing.name, folder, 'hang']);
    // Goes on without waiting for the child. Its process id is noted, so that others can tell
    // whether it still runs.
    return tell(folder, 'spawned', child.pid);
  }
  if ('wait' in step) {
    // For a value other than "cancel" this stays open, so the line below is reached only after a
    // cancel.
    await (step.wait === 'cancel' ? cancel : new Promise(() => undefined));
    return { stopReason: 'cancelled' };
  }
  // Leaves in the middle of the turn, so the prompt gets no answer.
  if ('exit' in step) process.exit(step.exit);
  if ('fail' in step) throw failure(step.fail);
  // `usage` is added only when the step has it, so the key is absent otherwise rather than
  // undefined.
  return { stopReason: step.end, _meta: step.meta, ...(step.usage && { usage: step.usage }) };
}

const say = (client: AgentContext, sessionId: string, text: string): Promise<void> =>
  client.notify('session/update', {
    sessionId,
    update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } },
  });

const failure = ({ code, message, data }: { code: number; message: string; data?: unknown }): RequestError =>
  new RequestError(code, message, data);

/**
 * Notes the answer or the error, and does not fail itself when the request does. The error's
 * fields are copied into a plain object because an Error loses its message when turned into JSON.
 */
async function note(folder: string, what: string, answer: Promise<unknown>): Promise<void> {
  tell(
    folder,
    what,
    await answer.catch(({ code, message, data }: RequestError) => ({ error: { code, message, data } })),
  );
}

/**
 * Not every kind of server has a `type`, so its presence is checked first. The order stays as the
 * client gave it, which tokenOf relies on.
 */
const httpServers = (servers: readonly McpServer[]) =>
  servers.flatMap((server) => ('type' in server && server.type === 'http' ? [server] : []));
const tokenOf = (servers: readonly McpServer[]): string => httpServers(servers)[0]?.headers[0]?.value ?? '';

/** Calls it as the vendor's program would, with a question before and news after. */
async function callTool(playing: Playing, called: string, args: object = {}): Promise<void> {
  const { folder, client, sessionId, servers } = playing;
  // Reversed so that the tool comes first and the server may be left out. "files.read" is the tool
  // read on the server files, and "read" alone is looked for on corvelane.
  const [tool = '', server = 'corvelane'] = called.split('.').toReversed();
  const target = httpServers(servers).find(({ name }) => name === server);
  // A wrong server name is noted and the turn goes on, with neither a question nor a call.
  if (!target) return tell(folder, 'called', { tool, error: `there is no server ${server}` });
  // Made once, so the announcement, the question and the closing update carry the same call id.
  const frame = callFrame(playing.name, server, tool, args);
  await client.notify('session/update', {
    sessionId,
    update: { sessionUpdate: 'tool_call', title: tool, status: 'pending', ...frame },
  });
  if (!(await askPermission(playing, frame))) return;

  const { url, headers } = target;
  // First a request without the headers. Its status is noted as `unsigned` beside the real answer,
  // which shows how the server treats a caller without a key.
  const unsigned = await fetch(url, { method: 'POST', body: '{}' });
  // Loaded here, so a scenario that calls no tool does not have to load the client.
  const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client');
  const mcp = new Client({ name: playing.name, version: '1' });
  const sent = { headers: Object.fromEntries(headers.map(({ name, value }) => [name, value])) };
  await mcp.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: sent }));
  try {
    const { tools } = await mcp.listTools();
    const answer = await mcp.callTool({ name: tool, arguments: { ...args } });
    tell(folder, 'called', { tool, unsigned: unsigned.status, offered: tools.map(({ name }) => name), answer });
  } catch (error) {
    // A failed call becomes a note as text, and the turn can continue.
    tell(folder, 'called', { tool, error: String(error) });
  } finally {
    await mcp.close();
  }
  const { toolCallId } = frame;
  await client.notify('session/update', {
    sessionId,
    update: { sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' },
  });
}

/**
 * Each program tells client, server and tool name in its own place. For read on corvelane that is
 * "mcp__corvelane__read" in `_meta`, "mcp.corvelane.read" as the title, or "corvelane__read" in
 * the input.
 */
function callFrame(name: ProgramName, server: string, tool: string, args: object): ToolCallUpdate {
  const toolCallId = crypto.randomUUID();
  if (name === 'claude-agent') {
    return { toolCallId, rawInput: args, _meta: { claudeCode: { toolName: `mcp__${server}__${tool}` } } };
  }
  if (name === 'codex') {
    // This title replaces the bare tool name in callTool, where the frame is spread last.
    return { toolCallId, title: `mcp.${server}.${tool}`, rawInput: args, _meta: { is_mcp_tool_call: true } };
  }
  return { toolCallId, rawInput: { variant: 'UseTool', tool_name: `${server}__${tool}`, tool_input: args } };
}

async function askPermission(
  { name, folder, client, sessionId }: Playing,
  toolCall: Partial<ToolCallUpdate>,
  offers: PermissionOption['kind'][] = ['allow_once', 'reject_once'],
): Promise<boolean> {
  // An offer without an id of its own for this program falls back to its kind, so `allow_always`
  // is sent as "allow_always".
  const options = offers.map((kind) => ({ optionId: OPTION_IDS[name][kind] ?? kind, name: kind, kind }));
  // callTool hands in the id of its frame. An `ask` step may come without one and then gets a new
  // id, as the request needs it.
  const { toolCallId = crypto.randomUUID() } = toolCall;
  const asked: RequestPermissionRequest = { sessionId, toolCall: { ...toolCall, toolCallId }, options };
  const { outcome } = await client.request('session/request_permission', asked);
  tell(folder, 'permission', outcome);
  // "allow-once" and "allow_once" count as yes. "reject" and "decline" do not, nor does a question
  // that was cancelled instead of answered.
  return outcome.outcome === 'selected' && outcome.optionId.startsWith('allow');
}

/**
 * Sent with a new session and again after an option is set. Setting is only noted, so
 * `currentValue` stays the same whatever the client picks.
 */
const modelOption = {
  id: 'model',
  name: 'Model',
  type: 'select' as const,
  currentValue: 'default',
  options: [
    { group: 'large', name: 'Large', options: [{ value: 'gpt-6-astra[high]', name: 'Astra (high)' }] },
    { group: 'small', name: 'Small', options: [{ value: 'gpt-6-luna', name: 'Luna' }] },
  ],
};
