// The server by which the Codex program tells editors of the account. It leaves the protocol's version out.
import { client, type AnyMessage } from '@agentclientprotocol/sdk';
import { ensurePrivateHome } from '../installed/places.ts';
import { childEnv } from '../process/child-env.ts';
import { endProcess, OutputTail, startProcess } from '../process/process.ts';
import { messagesOf } from '../session/connection.ts';
import { withDeadline } from '../session/deadlines.ts';
import type { InstalledProgram } from '../session/plain-session.ts';

const HANDSHAKE = {
  clientInfo: { name: 'corvelane', version: '1', title: 'Corvelane' },
  capabilities: { experimentalApi: true, requestAttestation: false },
};

/** Asks one thing. `onFailure` is told what the program complained of. */
export async function askAppServer(
  { executable, host: { paths } }: InstalledProgram,
  method: string,
  deadline: AbortSignal,
  onFailure: (complaint: string) => void,
): Promise<unknown> {
  ensurePrivateHome('codex', paths);
  const env = childEnv('codex', { executable, paths });
  const program = startProcess({ file: executable, args: ['app-server'], env, cwd: paths.externalAgentsDir });
  program.on('error', () => undefined); // the end of its output says it
  const stderr = new OutputTail(program.stderr);
  const { readable, writable } = messagesOf(program);
  const versioned = new TransformStream<AnyMessage, AnyMessage>({
    transform: (message, controller) => controller.enqueue({ ...message, jsonrpc: '2.0' }),
  });
  const server = client().connect({ readable: readable.pipeThrough(versioned), writable });
  try {
    await withDeadline('initialize', server.agent.request<unknown>('initialize', HANDSHAKE), deadline);
    return await withDeadline(method, server.agent.request<unknown>(method), deadline);
  } catch (error) {
    onFailure(stderr.read());
    throw error;
  } finally {
    await endProcess(program);
    server.close();
  }
}
