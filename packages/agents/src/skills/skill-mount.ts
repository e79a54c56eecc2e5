import type { Actor } from '@corvelane/protocol';

/** Workspace files that a plugin's skills may use in the sandbox, as far as the plugin was granted them. */
export interface SkillMount {
  /** Also the name of its folder in the sandbox. */
  readonly name: string;
  readonly pluginId: string;
  readonly writable: boolean;
  readonly paths: readonly string[];
  /** Bytes by path, as far as they are known. Scripts that only list a file then need not read it. */
  readonly sizes?: ReadonlyMap<string, number>;
  read(path: string): Promise<Uint8Array>;
  /** Fails when the file no longer holds the text that the write is based on. */
  write(change: {
    path: string;
    text: string;
    propose: boolean;
    basedOn?: string;
  }): Promise<{ checkpointId: string; actor: Actor }>;
  writeBinary(change: { path: string; bytes: Uint8Array; propose: boolean }): Promise<{ actor: Actor }>;
}

/** A web request of a script. Whoever lends the network decides where it may go, redirects included. */
export type SandboxFetch = (
  url: string,
  init: { method?: string; headers?: Record<string, string>; body?: string | Uint8Array; timeoutMs?: number },
) => Promise<{
  status: number;
  statusText: string;
  headers: Record<string, string>;
  body: Uint8Array;
  /** Where redirects ended. */
  url: string;
}>;

/** What the plugins lend to the skills they ship. */
export interface PluginSandbox {
  mounts(run: { pluginIds: readonly string[]; runId: string; threadId: string }): Promise<SkillMount[]>;
  /** The network that exactly one plugin was granted, if any. */
  fetch(pluginIds: readonly string[]): SandboxFetch | undefined;
}
