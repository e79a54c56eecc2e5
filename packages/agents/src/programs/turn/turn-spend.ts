import { costOf, type ModelPricing } from '@corvelane/protocol/model/agents/costs';
import type { PromptAnswer } from '../session/deadlines.ts';
import type { ExternalVendor } from '../vendors/vendor.ts';
import { usageOfAnswer, type SessionMirror } from './session-mirror.ts';

type Billing = Pick<
  ExternalVendor,
  'costIsSessionTotal' | 'costFromResponse' | 'usageFromResponse' | 'requestsFromResponse'
>;

/** What a turn costs the person's plan. Programs tell it in the middle of a turn, at its end, or never. */
export class TurnSpend {
  /** The session's cost before this turn; undefined for an old session of which it is not known. */
  sessionCostBefore: number | undefined = 0;
  /** Model calls, as far as the program counts them. */
  requests: number | undefined;
  /** Infinite where only the plan limits the turn. */
  readonly budgetUsd: number;
  #billed: number | undefined;
  readonly #vendor: Billing;
  readonly #mirror: SessionMirror;
  readonly #before: number;
  readonly #pricing: ModelPricing | undefined;

  constructor(
    vendor: Billing,
    mirror: SessionMirror,
    { costUsd, pricing, budgetUsd = Infinity }: { costUsd: number; pricing?: ModelPricing; budgetUsd?: number },
  ) {
    this.#vendor = vendor;
    this.#mirror = mirror;
    this.#before = costUsd;
    this.#pricing = pricing;
    this.budgetUsd = budgetUsd;
  }

  addAnswer(answer: PromptAnswer): void {
    const usage = usageOfAnswer(answer) ?? this.#vendor.usageFromResponse?.(answer);
    if (usage) this.#mirror.recordUsage(usage);
    this.#billed = added(this.#billed, this.#vendor.costFromResponse?.(answer));
    this.requests = added(this.requests, this.#vendor.requestsFromResponse?.(answer));
  }

  /** The whole run's, with an estimate where the program told nothing. */
  get costUsd(): number {
    return this.#before + (this.#reported ?? costOf(this.#mirror.usage, this.#pricing).costUsd);
  }

  get overBudget(): boolean {
    return this.costUsd >= this.budgetUsd;
  }

  /** By the program's own word, which may end a turn in its middle. */
  get knownOverBudget(): boolean {
    return this.#reported !== undefined && this.overBudget;
  }

  get #reported(): number | undefined {
    const { costUsd } = this.#mirror;
    if (!this.#vendor.costIsSessionTotal) return this.#billed ?? costUsd;
    if (costUsd === undefined) return this.#billed;
    return this.sessionCostBefore === undefined ? 0 : Math.max(0, costUsd - this.sessionCostBefore);
  }
}

const added = (total: number | undefined, more: number | undefined): number | undefined =>
  more === undefined ? total : (total ?? 0) + more;
