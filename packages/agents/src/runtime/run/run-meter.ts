import type { AgentRun, InputBreakdown } from '@corvelane/protocol';
import { costOf, type ModelPricing, type Usage } from '@corvelane/protocol/model/agents/costs';
import type { LanguageModelUsage } from 'ai';
import {
  addRequestChars,
  estimateInputBreakdown,
  requestChars,
  type ConnectorPrefix,
  type MeasuredRequest,
  type RequestChars,
} from './input-breakdown.ts';
import { addStepUsage, addUsage, emptyUsage } from './usage.ts';

interface Step {
  readonly usage: LanguageModelUsage;
}

/** Counts what a run uses, and keeps its price on the run's record. */
export class RunMeter {
  /** The input of the newest request, as the provider counted it. */
  lastRequestInput: number | undefined;
  #usage: Usage;
  #requests = 0;
  #chars: RequestChars | undefined;
  #digestChars = 0;
  readonly #run: AgentRun;
  readonly #pricing: ModelPricing | undefined;

  /** A run that is taken up again goes on from what it used before. */
  constructor(run: AgentRun, pricing: ModelPricing | undefined) {
    this.#run = run;
    this.#pricing = pricing;
    this.#usage = run.usage ?? emptyUsage();
  }

  get sentAnything(): boolean {
    return this.#requests > 0;
  }

  addStep(step: Step): void {
    this.#usage = addStepUsage(this.#usage, step);
    this.lastRequestInput = step.usage.inputTokens ?? this.lastRequestInput;
  }

  addDigest(usage: Usage): void {
    this.#usage = addUsage(this.#usage, usage);
  }

  addRequest(request: MeasuredRequest): void {
    this.#requests++;
    this.#chars = addRequestChars(this.#chars, requestChars(request));
  }

  addDigestRequest(chars: number): void {
    this.#requests++;
    this.#digestChars += chars;
  }

  /** What the run would cost with these steps, from now on. */
  projectedCost(): (steps: readonly Step[]) => number {
    const before = this.#usage;
    return (steps) => costOf(steps.reduce(addStepUsage, before), this.#pricing).costUsd;
  }

  /** Answers the cost so far. */
  price(): number {
    const { costUsd, costStatus } = costOf(this.#usage, this.#pricing);
    Object.assign(this.#run, { usage: this.#usage, costUsd, costStatus });
    return costUsd;
  }

  breakdown(connectors: readonly ConnectorPrefix[]): InputBreakdown | undefined {
    const { input, cacheRead } = this.#usage;
    if (!this.#chars || input === 0) return undefined;
    return estimateInputBreakdown({
      input,
      cacheRead,
      requests: this.#requests,
      chars: this.#chars,
      summaryCallChars: this.#digestChars,
      connectors,
    });
  }
}
