// The engine as the shell has it: a process of its own that is told what to do, with ports for windows.
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { startChild, type Child } from '@corvelane/desktop/ports/child';
import { pack, unpack, type Bytes } from '@corvelane/desktop/ports/codec';
import { joiner } from '@corvelane/desktop/ports/pieces';
import type { OriginAccess, TakeSocket } from '@corvelane/desktop/origin/origin-access';
import { type EngineEvent, isObject, type RpcPort } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { type EngineClient, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import type { InitMessage, Remembered, WorkerSecrets } from '@corvelane/shared/engine-messages';
import { NO_SECRETS } from '@corvelane/shared/no-secrets';

/**
 * The script that runs unless a test names another, such as one with added tools or failing
 * services.
 */
const ownScript = join(import.meta.dirname, '../engine.ts');

export const noSecrets: WorkerSecrets = { ...NO_SECRETS, deviceName: 'Test' };

export interface RunningEngine {
  child: Child;
  /**
   * The folder that is open. A test can start a second engine on it to see what was kept.
   */
  root: string;
  /** What it printed, and what it told the shell. */
  lines: string[];
  /**
   * Messages from the process in the order they came, unread and unchecked.
   */
  notices: unknown[];
  /**
   * Each call opens a new connection, so one engine can have several windows.
   */
  window: () => Promise<TestWindow>;
  stop: () => Promise<void>;
}

export interface TestWindow {
  ask: EngineClient;
  port: RpcPort;
  /** What it was told. */
  events: EngineEvent[];
  /**
   * Resolves when the socket closes, whichever side closed it.
   */
  closed: Promise<void>;
  close: () => void;
}

export const newFolder = (): string => mkdtempSync(join(tmpdir(), 'engine-process-'));

/** What the shell would have remembered of a folder that an engine served before. */
function rememberedOf(root: string): Remembered {
  const [first, later, identity] = ['desk', 'devices', 'workspace.json'].map((name) => join(root, '.corvelane', name));
  // A missing file or folder gives an empty list, which `flat` removes. A `desk` file with "a" and
  // a `devices` folder with b and c give ["a", "b", "c"].
  const desks = [existsSync(first!) ? readFileSync(first!, 'utf8') : [], existsSync(later!) ? readdirSync(later!) : []];
  return { desks: desks.flat(), isKnown: existsSync(identity!) };
}

/**
 * Unless told otherwise, what is remembered is read from the folder at the time of the call, so a
 * second start on the same root finds what the first one left.
 */
export const initMessage = (root: string, remembered = rememberedOf(root)): InitMessage => ({
  ...noSecrets,
  type: 'init',
  workspacePath: root,
  remembered,
  personalRoot: `${root}-personal`,
  user: { kind: 'user', id: 'ada', displayName: 'Ada' },
  device: 'here',
  embedding: { modelPath: root, allowDownload: false, cacheDir: root },
  connectorsDir: '',
  pluginAuditDir: '',
  builtInServersDir: '',
  externalAgentsDir: `${root}-programs`,
  nodeExecPath: process.execPath,
  appVersion: '0.0.0',
  monitoring: { available: false, sentry: false },
  cloudApi: '',
  templatesCacheDir: '',
});

/** The keys of model providers, all played by one stand-in. */
export const keysFor = ({ baseUrl }: { baseUrl: string }, providers = ['openai']) => ({
  providerKeys: Object.fromEntries(providers.map((provider) => [provider, 'a-key'])),
  providerBaseUrls: Object.fromEntries(providers.map((provider) => [provider, baseUrl])),
});

interface Start {
  root?: string | undefined;
  /** Stand in the folder beforehand, by their paths. */
  pages?: Readonly<Record<string, string>>;
  script?: string | undefined;
  /**
   * When false, the process runs but has not been told of a folder, so a test can post its own
   * first message.
   */
  init?: boolean;
  /** The folder came from elsewhere just now. */
  isBrought?: boolean | undefined;
  secrets?: Partial<WorkerSecrets>;
}

/** Starts the process and, unless told otherwise, opens a new folder with it. */
export function startEngine({
  root = newFolder(),
  pages = {},
  script = ownScript,
  init = true,
  isBrought = false,
  secrets,
}: Start = {}): RunningEngine {
  // Written before the process starts, so the pages are there when the engine first looks at the
  // folder.
  for (const [path, text] of Object.entries(pages)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  const child = startChild(script, 'engine-test');
  const lines: string[] = [];
  const notices: unknown[] = [];
  // Both listeners are in place before anything is posted, so the answers to the first messages
  // are kept too.
  child.onLine((_, line) => lines.push(line));
  child.onMessage((notice) => notices.push(notice));
  // Passing undefined picks the default of `initMessage`, which reads the folder. A folder that
  // was brought counts as unknown, even if it holds the files of an earlier engine.
  if (init) child.post(initMessage(root, isBrought ? { desks: [], isKnown: false } : undefined));
  // The whole set is sent, with the empty one filling the gaps, because new secrets take the place
  // of all the earlier ones.
  if (secrets) child.post({ ...noSecrets, type: 'secrets', ...secrets });
  const stop = async (): Promise<void> => {
    // Killed without a request to finish first; waiting for the end lets a test start another
    // engine on the folder afterwards.
    child.kill();
    await child.ended;
  };
  return { child, root, lines, notices, window: () => connect(child), stop };
}

/**
 * Opens a window over a real WebSocket. A small server takes the one upgrade request and hands its
 * socket on through `ticket`, while this side dials the address and speaks RPC over it.
 */
async function connect(child: Child): Promise<TestWindow> {
  // Port 0 lets the system choose a free one, so windows can open side by side. `unref` keeps a
  // server that nobody dialled from holding up the end of the test process.
  const server = createServer().listen(0, '127.0.0.1').unref();
  await once(server, 'listening');
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const ticket = (take: TakeSocket): string => {
    server.once('upgrade', ({ method = '', url = '', headers }, socket, head) => {
      // One window needs one connection. Closing stops further ones, while the socket that was
      // upgraded stays open.
      server.close();
      take({ method, url, headers }, head, socket as Socket);
    });
    return address;
  };
  child.connect({ origin: { ticket } as OriginAccess, sendPort() {} }, { type: 'attach' }, 'port');
  const socket = new WebSocket(address);
  // Listens in the same turn in which the socket is made, so a close cannot come unnoticed before
  // it.
  const closed = new Promise<void>((resolve) => socket.addEventListener('close', () => resolve()));
  const port = portOf(socket);
  const events: EngineEvent[] = [];
  port.on('message', (message) => {
    // Answers to calls come over the same port; only messages on the event channel are gathered
    // here.
    if (isObject(message) && message['channel'] === 'event') events.push(message['event'] as EngineEvent);
  });
  return { port, ask: rpcClientOf(engineContract, port), events, closed, close: () => socket.close() };
}

/** A page's end of a port. */
function portOf(socket: WebSocket): RpcPort {
  // By default binary data would come as a Blob, from which the bytes cannot be read at once as
  // the listener below does.
  socket.binaryType = 'arraybuffer';
  const opened = new Promise((resolve) => socket.addEventListener('open', resolve));
  const listeners = new Set<(message: unknown) => void>();
  const joined = joiner();
  // Binary parts come before the text that they belong to, so they are held until that text is
  // whole.
  let parts: Bytes[] = [];
  socket.addEventListener('message', ({ data }: { data: string | ArrayBuffer }) => {
    if (typeof data !== 'string') {
      parts.push(new Uint8Array(data));
      return;
    }
    const text = joined(data);
    // Null means that more pieces of the text are to come. The parts stay held until then.
    if (text === null) return;
    const message = unpack({ text, parts });
    // A new array instead of an emptied one, so the message just unpacked can keep the old one.
    parts = [];
    for (const hear of listeners) hear(message);
  });
  return {
    postMessage(message) {
      const packed = pack(message);
      // Messages posted before the socket opens wait for it and then leave in the order they were
      // posted. The parts go ahead of the text, as the receiving side expects.
      void opened.then(() => [...packed.parts, packed.text].forEach((part) => socket.send(part)));
    },
    on: (_, listener) => listeners.add(listener),
    off: (_, listener) => listeners.delete(listener),
  };
}
