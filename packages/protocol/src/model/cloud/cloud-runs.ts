// Agent runs in the cloud: asking for one, answering it, and who pays for it.
import { strictRecord, Instant, record, Uuid, z } from '../../util/schema.ts';
import { CloudKeyProvider, WorkspaceId } from '../vocabulary.ts';

export const CLOUD_KEY_PROVIDER_NAMES: Readonly<Record<CloudKeyProvider, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  google: 'Google',
};

/** What the account tells of a provider key it keeps; the key itself never comes back. */
export const ProviderKeyMeta = strictRecord({
  provider: CloudKeyProvider,
  /** Counts the keys stored for the provider. A run is bound to the one it was set up with. */
  revision: z.int().min(1),
  /** The ending of the key. */
  hint: z.string(),
  updatedAt: Instant,
});
export type ProviderKeyMeta = z.infer<typeof ProviderKeyMeta>;
export const ProviderKeyList = strictRecord({ keys: z.array(ProviderKeyMeta) });
export type ProviderKeyList = z.infer<typeof ProviderKeyList>;
export const PutProviderKeyRequest = strictRecord({ version: z.literal(1), key: z.string().trim().min(1) });
export type PutProviderKeyRequest = z.infer<typeof PutProviderKeyRequest>;

export const RunId = Uuid.brand<'RunId'>();
export type RunId = z.infer<typeof RunId>;

/** What the person approved a run to act on; this application always sends null. */
export const RunScope = z.array(z.string().min(1)).nullable();
export type RunScope = z.infer<typeof RunScope>;

/** The account's model gateway, or the person's own key kept by the account. */
export const RunFunding = z.enum(['corvelane', 'byok']).nullable();
export type RunFunding = z.infer<typeof RunFunding>;

export const RunStatus = z.enum(['active', 'ended']);
export type RunStatus = z.infer<typeof RunStatus>;

/** What every run token begins with, agreed with the cloud service. */
export const RUN_TOKEN_PREFIX = 'cvr_';

export const namesItsProvider = (run: { funding: RunFunding; provider?: CloudKeyProvider | undefined }): boolean =>
  (run.funding === 'byok') === (run.provider !== undefined);

export const IssueRunRequest = strictRecord({
  version: z.literal(1),
  scope: RunScope,
  funding: RunFunding,
  provider: CloudKeyProvider.optional(),
  /** A run that halted at a cap and goes on here; what it spent counts against this run's budget. */
  continues: RunId.optional(),
  assistantTrusted: z.boolean(),
}).refine(namesItsProvider, 'a BYOK run names its provider, and only a BYOK run does');
export type IssueRunRequest = z.infer<typeof IssueRunRequest>;

export const ThreadRunReceipt = strictRecord({ runId: RunId });
export type ThreadRunReceipt = z.infer<typeof ThreadRunReceipt>;

export const AnswerQuestionRequest = strictRecord({
  version: z.literal(1),
  answer: z.string(),
  /** An approved tool stays approved for the rest of the conversation. */
  allowForChat: z.boolean().optional(),
});
export type AnswerQuestionRequest = z.infer<typeof AnswerQuestionRequest>;

export const RunDecision = strictRecord({
  id: z.string().min(1),
  toolCallId: z.string().min(1),
  approved: z.boolean(),
  answer: z.string(),
  reason: z.string().optional(),
  allowForChat: z.boolean().optional(),
});
export type RunDecision = z.infer<typeof RunDecision>;

export const DelegateRunRequest = strictRecord({ version: z.literal(1), scope: RunScope });
export type DelegateRunRequest = z.infer<typeof DelegateRunRequest>;

/** The only answer that ever holds the run's token. */
export const IssuedRun = strictRecord({
  runId: RunId,
  workspaceId: WorkspaceId,
  scope: RunScope,
  funding: RunFunding,
  token: z.string().startsWith(RUN_TOKEN_PREFIX),
});
export type IssuedRun = z.infer<typeof IssuedRun>;

/** The server-sent events of a followed run; events of other names are ignored. */
export const RUN_STREAM_ENGINE_EVENT = 'engine';
export const RUN_STREAM_END_EVENT = 'end';

/** Who acts in the cloud: a person, or a run within what its person approved. */
export const Principal = z.discriminatedUnion('kind', [
  record({ kind: z.literal('person'), userId: Uuid, sessionId: Uuid, origin: z.enum(['browser', 'desktop']) }),
  record({
    kind: z.literal('run'),
    runId: RunId,
    userId: Uuid,
    workspaceId: WorkspaceId,
    scope: RunScope,
    funding: RunFunding,
    attempt: z.int().min(1),
  }),
]);
export type Principal = z.infer<typeof Principal>;

/** What one agent run may cost when its agent sets no budget. */
export const DEFAULT_RUN_BUDGET_USD = 2;

/** Tell the account's model gateway what a request belongs to. No other provider gets them. */
export const GATEWAY_HEADERS = {
  workspaceId: 'x-cvl-workspace-id',
  agentId: 'x-cvl-agent-id',
  runId: 'x-cvl-run-id',
} as const;
