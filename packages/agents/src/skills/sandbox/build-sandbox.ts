import { Bash, DefenseInDepthBox, defineCommand, InMemoryFs, type Command, type SecureFetch } from 'just-bash';
import { MOST_BYTES, mountedFilesystem, type ReadFile } from './mounted-fs.ts';
import { SANDBOX_ROOT } from './places.ts';
import { COMMAND_MS, type SandboxSpec, type WrittenFile } from './wire.ts';

export interface Sandbox {
  readonly bash: Bash;
  /** Files written under mounts since it was last asked. */
  readonly drain: () => Promise<WrittenFile[]>;
}

/** A shell over files that exist only here. What it reads and fetches comes from the given operations alone. */
export function buildSandbox(spec: SandboxSpec, read: ReadFile, fetch?: SecureFetch): Sandbox {
  // While a command runs, the shell keeps its own thread from much that these operations need.
  const trustedRead: ReadFile = (path) => DefenseInDepthBox.runTrustedAsync(() => read(path));
  const files = spec.files.map((path) => [path, () => trustedRead(path)] as const);
  const base = new InMemoryFs(Object.fromEntries(files), { maxTotalBytes: MOST_BYTES });
  for (const folder of ['/tmp', SANDBOX_ROOT]) base.mkdirSync(folder, { recursive: true });
  const { fs, drain } = mountedFilesystem(base, spec.mounts, trustedRead);
  const bash = new Bash({
    fs,
    cwd: SANDBOX_ROOT,
    python: true,
    javascript: true,
    executionLimitProfile: 'hardened',
    executionLimits: { maxExecutionTimeMs: COMMAND_MS, maxPythonTimeoutMs: COMMAND_MS, maxJsTimeoutMs: COMMAND_MS },
    ...(fetch
      ? { fetch: (url, init) => DefenseInDepthBox.runTrustedAsync(() => fetch(url, init)) }
      : spec.pluginIds.length > 1 && {
          customCommands: ['curl', 'wget'].map((name) => noNetworkStub(name, spec.pluginIds)),
        }),
  });
  return { bash, drain };
}

/** Says why the network that a plugin was granted is not there. */
function noNetworkStub(command: string, pluginIds: readonly string[]): Command {
  const plugins = `${pluginIds.slice(0, -1).join(', ')} and ${pluginIds.at(-1)}`;
  const stderr =
    `${command}: no network, because this run's skills share one sandbox across more than one plugin (${plugins}); ` +
    'a run with skills from a single plugin gets the network its manifest declares.\n';
  return defineCommand(command, async () => ({ stdout: '', stderr, exitCode: 127 }));
}
