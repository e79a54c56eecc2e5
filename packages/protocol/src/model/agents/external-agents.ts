// Vendors' own agent programs, which the person has installed and whose turns their subscription pays for.
import { Instant, record, z } from '../../util/schema.ts';
import { ModelInfo, parseModelRef } from './models.ts';
import { RunErrorKind } from '../threads/runs.ts';

export const EXTERNAL_AGENT_IDS = ['claude-agent', 'codex', 'grok-build'] as const;

/** Also the provider id of every model reference that runs on the program. */
export const ExternalAgentId = z.enum(EXTERNAL_AGENT_IDS);
export type ExternalAgentId = z.infer<typeof ExternalAgentId>;

interface ExternalAgentLabels {
  /** The name under which the person picks it. */
  agent: string;
  /** The subscription that pays for it. */
  plan: string;
  vendor: string;
  program: string;
}

export const EXTERNAL_AGENT_LABELS: Readonly<Record<ExternalAgentId, ExternalAgentLabels>> = {
  'claude-agent': { agent: 'Claude Agent', plan: 'Claude', vendor: 'Anthropic', program: 'Claude Code' },
  codex: { agent: 'Codex', plan: 'ChatGPT', vendor: 'OpenAI', program: 'Codex' },
  'grok-build': { agent: 'Grok Build', plan: 'SuperGrok', vendor: 'xAI', program: 'Grok Build' },
};

/** The name under which our own tool server is offered to a program. */
export const MCP_SERVER_NAME = 'corvelane';

/** "device": the person enters a code on the vendor's page. */
export const SignInMethod = z.enum(['browser', 'device']);
export type SignInMethod = z.infer<typeof SignInMethod>;

export const EXTERNAL_SIGN_IN_METHODS: Readonly<Record<ExternalAgentId, readonly SignInMethod[]>> = {
  'claude-agent': ['browser'],
  codex: ['browser', 'device'],
  'grok-build': ['browser', 'device'],
};

const byteCount = z.int().min(0);

/** The program build in use. */
export const ExternalInstalled = record({
  version: z.string(),
  /** The program's own version, where it differs from the package's. */
  programVersion: z.string().optional(),
  path: z.string(),
  /** "installed": a copy that the person had on the computer already. */
  source: z.enum(['downloaded', 'installed']),
});
export type ExternalInstalled = z.infer<typeof ExternalInstalled>;

/** The outcome of the last one-word test turn. */
export const ExternalTestResult = record({
  at: z.string(),
  ok: z.boolean(),
  message: z.string(),
  errorKind: z.string().optional(),
});
export type ExternalTestResult = z.infer<typeof ExternalTestResult>;

/** A registry build pinned for installation. */
export const ExternalBinary = record({
  package: z.string(),
  version: z.string(),
  tarball: z.url(),
  /** The registry's integrity string, which the downloaded archive must match. */
  sha512: z.string().regex(/^sha512-[A-Za-z0-9+/=]+$/, 'must be a sha512 integrity string'),
  programVersion: z.string().optional(),
  /** Inside the unpacked archive. */
  executable: z.string(),
  /** The archive holds the executable compressed, under a name ending in ".br". */
  brotli: z.boolean().default(false),
  unpackedBytes: byteCount,
  tarballBytes: byteCount.optional(),
});
export type ExternalBinary = z.infer<typeof ExternalBinary>;

/** The last check for a newer release of an installed program. */
export const ExternalUpdate = record({
  checkedAt: z.string(),
  version: z.string(),
  programVersion: z.string(),
  /** False when the only newer release lies outside the versions we are tested with. */
  supported: z.boolean(),
  tarballBytes: byteCount.optional(),
});
export type ExternalUpdate = z.infer<typeof ExternalUpdate>;

/** The last look at the registry for a program that is not installed. */
export const ExternalAvailable = record({ checkedAt: z.string(), tarballBytes: byteCount.optional() });
export type ExternalAvailable = z.infer<typeof ExternalAvailable>;

/** One usage window of the vendor's subscription. */
export const PlanLimitWindow = record({
  kind: z.enum(['session', 'weekly', 'model']),
  label: z.string(),
  usedPercent: z.number(),
  resetsAt: z.string().nullable(),
});
export type PlanLimitWindow = z.infer<typeof PlanLimitWindow>;

export const PlanLimits = record({
  fetchedAt: z.string(),
  tier: z.string().optional(),
  windows: z.array(PlanLimitWindow),
});
export type PlanLimits = z.infer<typeof PlanLimits>;

/** The last reading, kept so that a restart need not ask the program again. */
export const KeptPlanLimits = record({ readAt: Instant, limits: PlanLimits });
export type KeptPlanLimits = z.infer<typeof KeptPlanLimits>;

export const PlanLimitsUnavailable = record({
  unavailable: z.enum(['no_limits_surface', 'not_signed_in', 'not_installed', 'read_failed']),
});
export type PlanLimitsUnavailable = z.infer<typeof PlanLimitsUnavailable>;

export const PlanLimitsResult = z.union([PlanLimits, PlanLimitsUnavailable]);
export type PlanLimitsResult = z.infer<typeof PlanLimitsResult>;

/** Holds every program, and nothing else. */
export const PlanLimitsByAgent = z.record(ExternalAgentId, PlanLimitsResult);
export type PlanLimitsByAgent = z.infer<typeof PlanLimitsByAgent>;

const account = {
  /** The vendor account it is signed in with. */
  account: z.string().optional(),
  /** The subscription that the vendor reports for that account. */
  plan: z.string().optional(),
};

/** The stored state of one program. */
export const ExternalAgentEntry = record({
  installed: ExternalInstalled.optional(),
  signedIn: z.boolean().default(false),
  ...account,
  models: z.array(ModelInfo).default([]),
  lastTest: ExternalTestResult.optional(),
  update: ExternalUpdate.optional(),
  available: ExternalAvailable.optional(),
  limits: KeptPlanLimits.optional(),
});
export type ExternalAgentEntry = z.infer<typeof ExternalAgentEntry>;

export const EXTERNAL_AGENTS_STATE_VERSION = 1;

/** The content of "external-agents.json" in the application's own folder. */
export const ExternalAgentsState = record({
  version: z.literal(EXTERNAL_AGENTS_STATE_VERSION),
  agents: z.partialRecord(ExternalAgentId, ExternalAgentEntry),
});
export type ExternalAgentsState = z.infer<typeof ExternalAgentsState>;

export function emptyExternalAgentsState(): ExternalAgentsState {
  return { version: EXTERNAL_AGENTS_STATE_VERSION, agents: {} };
}

/** What the settings show for one program. */
export const ExternalAgentCard = record({
  id: ExternalAgentId,
  installed: ExternalInstalled.optional(),
  /** A copy found on the computer when detection was asked for. */
  detected: record({ version: z.string(), path: z.string() }).optional(),
  downloadBytes: byteCount.optional(),
  signedIn: z.boolean(),
  ...account,
  models: z.array(ModelInfo),
  lastTest: ExternalTestResult.extend({ errorKind: RunErrorKind.optional() }).optional(),
  /** Present only while a newer release than the installed one is known. */
  update: record({
    /** The program's own version. */
    version: z.string(),
    tarballBytes: byteCount.optional(),
    supported: z.boolean(),
    /** The versions we are tested with. */
    range: z.string(),
  }).optional(),
});
export type ExternalAgentCard = z.infer<typeof ExternalAgentCard>;

export const ExternalHost = z.enum(['device', 'container']);
export type ExternalHost = z.infer<typeof ExternalHost>;

/** What a thread remembers of the conversation that a program holds for it. */
export const ThreadExternal = record({
  agentId: ExternalAgentId,
  host: ExternalHost,
  /** The program's own id of the conversation, to resume it by. */
  sessionId: z.string(),
  adapterVersion: z.string(),
  /** Not ours to set; kept as long as the same conversation is resumed. */
  resumeState: z.string().optional(),
  /** The program's running total after the last turn; a run is charged the difference. */
  costUsdCumulative: z.number().min(0).optional(),
  contextWindow: z.int().min(1).optional(),
  contextUsed: z.int().min(0).optional(),
  /** Tools that the program loaded by itself; starts afresh with a new conversation. */
  loadedTools: z.array(z.string()).optional(),
});
export type ThreadExternal = z.infer<typeof ThreadExternal>;

export function isExternalAgentId(value: string): value is ExternalAgentId {
  return (EXTERNAL_AGENT_IDS as readonly string[]).includes(value);
}

/** The program that a model reference runs on, if it names one. */
export function externalAgentOf(ref: string): ExternalAgentId | null {
  const providerId = parseModelRef(ref)?.providerId;
  return providerId !== undefined && isExternalAgentId(providerId) ? providerId : null;
}
