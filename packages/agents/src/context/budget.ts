// How much of a model's context a conversation may fill, and when it is made shorter. All in tokens.
import type { ModelInfo, ThreadMessage } from '@corvelane/protocol';
import { estimateTokensOfChars } from '@corvelane/protocol/util/tokens';

export const DEFAULT_CONTEXT_WINDOW = 128_000;
const RESERVED_OUTPUT = 8192;
const RESERVED_OUTPUT_CAP = 16_384;
const LEAST_USABLE = 8000;
const PRUNE_SHARE = 0.75;
const DIGEST_SHARE = 0.85;
/** Shorter conversations are left alone, however small the model. */
const COMPACTION_FLOOR_TOKENS = 20_000;
const MIN_TURNS_BETWEEN_DIGESTS = 4;
const COORDINATOR_WINDOW_SHARE = 0.5;
const TAIL_WINDOW_SHARE = 0.15;
const TAIL_MIN_TOKENS = 10_000;
const TAIL_MAX_TOKENS = 40_000;

export interface ContextBudget {
  /** What the input may take, next to the answer. */
  readonly usable: number;
  /** Above it, old tool calls are left out. */
  readonly soft: number;
  /** Above it even then, the conversation is digested. */
  readonly digest: number;
}

export function contextBudgetFor(model: Pick<ModelInfo, 'contextWindow' | 'maxOutput'> | null): ContextBudget {
  const reserved = Math.min(model?.maxOutput ?? RESERVED_OUTPUT, RESERVED_OUTPUT_CAP);
  const usable = Math.max(LEAST_USABLE, (model?.contextWindow ?? DEFAULT_CONTEXT_WINDOW) - reserved);
  return { usable, soft: Math.floor(usable * PRUNE_SHARE), digest: Math.floor(usable * DIGEST_SHARE) };
}

/** The newest part of a conversation, which is never shortened. */
export function tailTokens(contextWindow = DEFAULT_CONTEXT_WINDOW): number {
  const share = Math.floor(contextWindow * TAIL_WINDOW_SHARE);
  return Math.min(TAIL_MAX_TOKENS, Math.max(TAIL_MIN_TOKENS, share));
}

/** All that a project's coordinator sees of its conversation; what it must not forget stands in the project's folder. */
export const coordinatorWindowTokens = ({ soft }: ContextBudget): number => Math.floor(soft * COORDINATOR_WINDOW_SHARE);

export const transcriptCharsOf = (messages: readonly ThreadMessage[]): number => JSON.stringify(messages).length;

interface ProjectedInput {
  /** As the provider counted it. */
  readonly lastRunInputTokens?: number | undefined;
  readonly transcriptChars: number;
  readonly newMessageChars: number;
}

export function projectedInputTokens(input: ProjectedInput): number {
  const { lastRunInputTokens: counted, transcriptChars, newMessageChars } = input;
  return (counted || estimateTokensOfChars(transcriptChars)) + estimateTokensOfChars(newMessageChars);
}

const isOver = (tokens: number, limit: number): boolean => tokens >= COMPACTION_FLOOR_TOKENS && tokens > limit;

export const decidePrune = (projectedTokens: number, { soft }: ContextBudget): boolean => isOver(projectedTokens, soft);

interface DigestGuards {
  readonly turnsSinceLastDigest: number;
  /** Writing one failed a short while ago. */
  readonly cooledDown: boolean;
}

export function digestGuards(
  meta: { runCount: number; digestedAtRun?: number | undefined; digestFailedAtRun?: number | undefined } | null,
): DigestGuards {
  const { runCount = 0, digestedAtRun = 0, digestFailedAtRun } = meta ?? {};
  return {
    turnsSinceLastDigest: runCount - digestedAtRun,
    cooledDown: digestFailedAtRun !== undefined && runCount - digestFailedAtRun < MIN_TURNS_BETWEEN_DIGESTS,
  };
}

export const decideDigest = ({
  prunedTokens,
  budget,
  turnsSinceLastDigest,
  cooledDown,
}: DigestGuards & { prunedTokens: number; budget: ContextBudget }): boolean =>
  !cooledDown && turnsSinceLastDigest >= MIN_TURNS_BETWEEN_DIGESTS && isOver(prunedTokens, budget.digest);
