import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { codexHome, grokHome, type ExternalAgentPaths } from '../installed/places.ts';

type Variables = Record<string, string>;

/** Nothing else of the engine's own environment reaches a program, least of all a key. */
const ENV_ALLOWLIST = ['PATH', 'HOME', 'USER', 'LOGNAME', 'LANG', 'TMPDIR'];

/** Without these no program of Windows finds its folders or its network. */
const WINDOWS_ALLOWLIST = [
  'SystemRoot',
  'SystemDrive',
  'ComSpec',
  'PATHEXT',
  'TEMP',
  'TMP',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'ProgramData',
  'ProgramFiles',
];

/** What Grok Build would otherwise take over from other programs' settings in the workspace and the home folder. */
const GROK_BORROWS = ['CLAUDE', 'CURSOR', 'CODEX'].flatMap((vendor) =>
  ['SKILLS', 'RULES', 'AGENTS', 'MCPS', 'HOOKS', 'SESSIONS'].map((kind) => `GROK_${vendor}_${kind}_ENABLED`),
);

interface ChildEnvOptions {
  readonly paths: ExternalAgentPaths;
  /** The vendor's program, for the adapter that starts it. */
  readonly executable?: string;
  readonly extra?: Variables;
}

/** The whole environment of a start of the agent's program. */
export function childEnv(agentId: ExternalAgentId, options: ChildEnvOptions): Variables {
  const names = process.platform === 'win32' ? [...ENV_ALLOWLIST, ...WINDOWS_ALLOWLIST] : ENV_ALLOWLIST;
  const inherited = names.flatMap((name) => {
    const value = process.env[name];
    return value === undefined ? [] : [[name, value]];
  });
  return {
    ...Object.fromEntries(inherited),
    CLAUDE_AGENT_SDK_CLIENT_APP: 'corvelane',
    ...ofAgent(agentId, options),
    ...options.extra,
  };
}

function ofAgent(agentId: ExternalAgentId, { paths, executable }: ChildEnvOptions): Variables {
  switch (agentId) {
    case 'claude-agent':
      return {
        ...(executable && { CLAUDE_CODE_EXECUTABLE: executable }),
        ENABLE_TOOL_SEARCH: 'true',
        DISABLE_AUTOUPDATER: '1',
      };
    case 'codex':
      return {
        ...(executable && { CODEX_PATH: executable }),
        CODEX_HOME: codexHome(paths),
        INITIAL_AGENT_MODE: 'read-only',
      };
    case 'grok-build': {
      const home = grokHome(paths);
      const borrowsNothing = Object.fromEntries(GROK_BORROWS.map((name) => [name, 'false']));
      return { GROK_HOME: home, ...borrowsNothing, GROK_SUBAGENTS: '0', HOME: home };
    }
  }
}
