// One program, started and spoken to by the Agent Client Protocol.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { Readable, Writable } from 'node:stream';
import {
  client,
  ndJsonStream,
  RequestError,
  type AnyMessage,
  type ClientContext,
  type InitializeResponse,
  type ReadTextFileRequest,
  type RequestPermissionRequest,
  type RequestPermissionResponse,
  type SessionNotification,
  type Stream,
} from '@agentclientprotocol/sdk';
import { endProcess, hasEnded, OutputTail, startProcess, type AgentSpawn } from '../process/process.ts';
import { withDeadline } from './deadlines.ts';

const METHOD_NOT_FOUND = -32601;
const WRITE_REFUSAL =
  'This client does not write files. Change the workspace with the write_file, edit_file, delete_file or move tool instead.';
/** A picture of the conversation may be as large as a quarter of this, and a retold conversation holds several. */
const MAX_MESSAGE_BYTES = 128 * 1024 * 1024;

export interface AgentHooks {
  readonly onUpdate: (notification: SessionNotification) => void;
  readonly onPermission: (
    request: RequestPermissionRequest,
  ) => RequestPermissionResponse | Promise<RequestPermissionResponse>;
  /** Without it the program is told that it cannot read files through us. */
  readonly readTextFile?: (request: ReadTextFileRequest) => Promise<string>;
  readonly onAuthStatus?: (status: unknown) => void;
}

export interface StartedAgent {
  readonly connection: ClientContext;
  /** Opens the conversation with the program. Nothing else may be asked before. */
  readonly initialize: (appVersion?: string) => Promise<InitializeResponse>;
  /** Ends the program and all that it started. */
  readonly close: () => Promise<void>;
  readonly hasExited: () => boolean;
  /** The end of what it wrote to its error output. */
  readonly stderrTail: () => string;
}

/** Whoever starts a program closes it, however it answers. The signal ends it at any time. */
export async function startAgent(start: AgentSpawn, signal: AbortSignal, hooks: AgentHooks): Promise<StartedAgent> {
  await mkdir(start.cwd, { recursive: true });
  signal.throwIfAborted();
  const program = startProcess(start);
  const stderr = new OutputTail(program.stderr);
  const broken = Promise.withResolvers<never>();
  broken.promise.catch(() => undefined);
  program.on('error', (error) => {
    broken.reject(error);
    stderr.add(`\n${error.message}`);
  });

  const connection = clientSide(hooks).connect(messagesOf(program));
  let closing: Promise<void> | undefined;
  const close = (): Promise<void> => (closing ??= endProcess(program).finally(() => connection.close()));
  signal.addEventListener('abort', () => void close(), { once: true });
  return {
    connection: connection.agent,
    initialize(appVersion = '0.0.0') {
      const answer = connection.agent.request('initialize', {
        protocolVersion: 1,
        clientCapabilities: { fs: { readTextFile: hooks.readTextFile !== undefined, writeTextFile: false } },
        clientInfo: { name: 'corvelane', version: appVersion },
      });
      return withDeadline('initialize', Promise.race([broken.promise, answer]), signal);
    },
    close,
    // The end of its output comes before the news of its end.
    hasExited: () => hasEnded(program) || connection.signal.aborted,
    stderrTail: stderr.read,
  };
}

function clientSide({ onUpdate, onPermission, readTextFile, onAuthStatus }: AgentHooks) {
  return client({ name: 'corvelane' })
    .onNotification('session/update', ({ params }) => onUpdate(params))
    .onRequest('session/request_permission', ({ params }) => onPermission(params))
    .onRequest('fs/read_text_file', async ({ params }) => {
      if (!readTextFile) throw RequestError.methodNotFound('fs/read_text_file');
      return { content: await readTextFile(params) };
    })
    .onRequest('fs/write_text_file', () => {
      throw new RequestError(METHOD_NOT_FOUND, WRITE_REFUSAL, { method: 'fs/write_text_file' });
    })
    .onNotification(
      '_auth/status_update',
      (status) => status,
      ({ params }) => onAuthStatus?.(params),
    );
}

/**
 * What a program and we tell each other, one message a line. When it ends, whatever waits for an answer hears that,
 * where the library would speak of its connection.
 */
export function messagesOf({ stdin, stdout }: ChildProcessWithoutNullStreams): Stream {
  const { readable, writable } = ndJsonStream(Writable.toWeb(stdin), Readable.toWeb(stdout), {
    maxMessageBytes: MAX_MESSAGE_BYTES,
  });
  const messages = readable.getReader();
  const untilItsEnd = new ReadableStream<AnyMessage>(
    {
      async pull(controller) {
        const { done, value } = await messages.read();
        if (done) controller.error(new Error('The program ended before it was done.'));
        else controller.enqueue(value);
      },
      cancel: (reason) => messages.cancel(reason),
    },
    // Without a queue, which the error would throw away.
    { highWaterMark: 0 },
  );
  return { readable: untilItsEnd, writable };
}
