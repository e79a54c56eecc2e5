// How the engine and the process that holds a sandbox talk: over one channel, on which each may ask the other.
import { method, type RpcPort } from '@corvelane/protocol/ipc/rpc';
import { Bytes } from '@corvelane/protocol/ipc/shared-fields';
import { record, z } from '@corvelane/protocol/util/schema';

/** The longest that one command may take. */
export const COMMAND_MS = 30_000;

const Texts = z.array(z.string());
const Nothing = record({});

/** What a sandbox holds from the start. Files are read when a command first needs them. */
export const SandboxSpec = record({
  /** The skills' files, by their paths inside. */
  files: Texts,
  mounts: z.array(
    record({
      name: z.string(),
      writable: z.boolean(),
      paths: Texts,
      sizes: z.map(z.string(), z.number()).optional(),
    }),
  ),
  /** The plugins that ship the skills, sorted. */
  pluginIds: Texts,
  network: z.boolean(),
});
export type SandboxSpec = z.infer<typeof SandboxSpec>;

export const CommandResult = record({ stdout: z.string(), stderr: z.string(), exitCode: z.number() });
export type CommandResult = z.infer<typeof CommandResult>;

/** A file that a command wrote under a mount, as it is at the command's end. */
export const WrittenFile = record({ mount: z.string(), path: z.string(), bytes: Bytes });
export type WrittenFile = z.infer<typeof WrittenFile>;

/** Answered by the sandbox. */
export const sandboxContract = {
  open: method(SandboxSpec, Nothing),
  run: method(record({ command: z.string() }), CommandResult.extend({ written: z.array(WrittenFile) })),
};

/** Answered by the engine. */
export const hostContract = {
  read: method(record({ path: z.string() }), record({ bytes: Bytes })),
  fetch: method(
    record({
      url: z.string(),
      method: z.string().optional(),
      headers: z.record(z.string(), z.string()).optional(),
      body: z.union([z.string(), Bytes]).optional(),
      timeoutMs: z.number().optional(),
    }),
    record({
      status: z.number(),
      statusText: z.string(),
      headers: z.record(z.string(), z.string()),
      body: Bytes,
      url: z.string(),
    }),
  ),
};

interface Channel {
  send?(message: object, sent: () => void): unknown;
  on(event: 'message', listener: (message: unknown) => void): unknown;
  readonly connected?: boolean;
}

/** The far end may go at any moment; whoever needs to know hears of that elsewhere. */
export const portOver = (channel: Channel): RpcPort => ({
  postMessage(message) {
    if (channel.connected) channel.send!(message as object, () => {});
  },
  on: (event, listener) => channel.on(event, listener),
});
