// Holds one sandbox. It is a process of its own, because scripts may be hostile or without end: it can be killed at any
// moment, has hard limits of memory, and may neither write to the disk nor read more of it than its own code.
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { serveRpc } from '@corvelane/protocol/ipc/server';
import type { SecureFetch } from 'just-bash';
import { buildSandbox, type Sandbox } from './build-sandbox.ts';
import { hostContract, portOver, sandboxContract } from './wire.ts';

process.once('disconnect', () => process.exit());
const port = portOver(process);
const host = rpcClientOf(hostContract, port);
const read = async (path: string): Promise<Uint8Array> => (await host.read({ path })).bytes;
const fetch: SecureFetch = (url, { method, headers, body, timeoutMs } = {}) =>
  host.fetch({ url, method, headers: Object.fromEntries(new Headers(headers)), body, timeoutMs });

let sandbox: Sandbox;
serveRpc(
  sandboxContract,
  {
    open(spec) {
      sandbox = buildSandbox(spec, read, spec.network ? fetch : undefined);
      return {};
    },
    async run({ command }) {
      const { stdout, stderr, exitCode } = await sandbox.bash.exec(command);
      return { stdout, stderr, exitCode, written: await sandbox.drain() };
    },
  },
  port,
);
