// What this build knows of the vendors' agent programs: the versions it was tested with, the adapters that speak the
// Agent Client Protocol for them, and where a vendor's package keeps its program.
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';

/** Names a system as the vendors' packages do, such as "linux-arm64". */
export const platformKey = (): string => `${process.platform}-${process.arch}`;

export interface PlatformLayout {
  /** Inside the package archive. */
  readonly executable: string;
  /** The archive holds it compressed, under a name ending in ".br". */
  readonly brotli: boolean;
}

interface Pins {
  /** Absent for a program that speaks the protocol itself. */
  readonly adapter?: string;
  /** Of the versions that the program reports, which may differ from its package's. */
  readonly testedRange: string;
  readonly executables: Readonly<Record<string, string>>;
}

const everywhere = (unix: string, windows: string): Record<string, string> => ({
  'darwin-arm64': unix,
  'darwin-x64': unix,
  'linux-x64': unix,
  'linux-arm64': unix,
  'win32-x64': windows,
  'win32-arm64': windows,
});

const PINS: Readonly<Record<ExternalAgentId, Pins>> = {
  'claude-agent': {
    adapter: '@agentclientprotocol/claude-agent-acp',
    testedRange: '>=2.1.0 <3',
    executables: everywhere('package/claude', 'package/claude.exe'),
  },
  codex: {
    adapter: '@agentclientprotocol/codex-acp',
    testedRange: '>=0.150.0 <1',
    executables: {
      'darwin-arm64': 'package/vendor/aarch64-apple-darwin/bin/codex',
      'darwin-x64': 'package/vendor/x86_64-apple-darwin/bin/codex',
      'linux-x64': 'package/vendor/x86_64-unknown-linux-musl/bin/codex',
      'linux-arm64': 'package/vendor/aarch64-unknown-linux-musl/bin/codex',
      'win32-x64': 'package/vendor/x86_64-pc-windows-msvc/bin/codex.exe',
      'win32-arm64': 'package/vendor/aarch64-pc-windows-msvc/bin/codex.exe',
    },
  },
  'grok-build': {
    testedRange: '>=1.0.13 <2',
    executables: everywhere('package/bin/grok.br', 'package/bin/grok.exe.br'),
  },
};

/** Null where the vendor has no build for the platform. */
export function layoutFor(agentId: ExternalAgentId, platform = platformKey()): PlatformLayout | null {
  const executable = PINS[agentId].executables[platform];
  return executable === undefined ? null : { executable, brotli: executable.endsWith('.br') };
}

export const testedRangeFor = (agentId: ExternalAgentId): string => PINS[agentId].testedRange;

/** The package of the adapter that comes with the application. */
export const adapterFor = (agentId: ExternalAgentId): string | null => PINS[agentId].adapter ?? null;
