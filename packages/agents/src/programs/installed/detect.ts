// Finds the copy of a vendor's program that the person installed themselves.
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { parse, satisfies } from 'semver';
import { childEnv } from '../process/child-env.ts';
import { findOnPath } from '../process/find-on-path.ts';
import { runProcess } from '../process/process.ts';
import { testedRangeFor } from './pins.ts';
import type { ExternalAgentPaths } from './places.ts';

const VERSION_TIMEOUT_MS = 5_000;

const COMMANDS: Readonly<Record<ExternalAgentId, string>> = {
  'claude-agent': 'claude',
  codex: 'codex',
  'grok-build': 'grok',
};

/** The version stands on a line of its own, perhaps below what else the program has to say. */
const VERSION_LINES: Readonly<Record<ExternalAgentId, RegExp>> = {
  'claude-agent': /^(\d+\.\d+\.\d+\S*) \(Claude Code\)\r?$/m,
  codex: /^codex-cli (\d+\.\d+\.\d+\S*)\r?$/m,
  'grok-build': /^grok (\d+\.\d+\.\d+\S*)(?:\s.*)?$/m,
};

interface Stoppable {
  readonly signal?: AbortSignal;
}

/** Null unless the copy is one of the versions that we are tested with. */
export async function detectInstalledCopy(
  agentId: ExternalAgentId,
  paths: ExternalAgentPaths,
  options: Stoppable = {},
): Promise<{ version: string; path: string } | null> {
  const command = COMMANDS[agentId];
  // Other endings belong to scripts, which cannot be started without a shell.
  const path = findOnPath(process.platform === 'win32' ? `${command}.exe` : command);
  const version = path && (await readProgramVersion(agentId, paths, path, options));
  return version && satisfies(version, testedRangeFor(agentId)) ? { version, path } : null;
}

/** What the program says of itself; null when it does not say it in time. */
export async function readProgramVersion(
  agentId: ExternalAgentId,
  paths: ExternalAgentPaths,
  program: string,
  { signal }: Stoppable = {},
): Promise<string | null> {
  const start = { file: program, args: ['--version'], env: childEnv(agentId, { paths }), cwd: paths.externalAgentsDir };
  const ran = await runProcess(start, { timeoutMs: VERSION_TIMEOUT_MS, signal }).catch(() => null);
  if (ran?.exitCode !== 0) return null;
  const [, version] = VERSION_LINES[agentId].exec(`${ran.stdout}\n${ran.stderr}`) ?? [];
  return parse(version)?.version ?? null;
}
