import type { SignIn } from '@corvelane/agents/programs/sign-in/start-sign-in';
import type { PlanLimits } from '@corvelane/protocol';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';

interface OpenSignIn {
  readonly sessionId: string;
  readonly signIn: Promise<SignIn>;
}

interface Installation {
  readonly work: Promise<unknown>;
  readonly cancelled: AbortController;
}

/** What goes on with the programs now. Nothing of it outlives this process. */
export class UnderWay {
  readonly installs = new Map<ExternalAgentId, Installation>();
  readonly signIns = new Map<ExternalAgentId, OpenSignIn>();
  /** Readings of what a plan has left. One that a change has overtaken is not here any more. */
  readonly readings = new Map<ExternalAgentId, Promise<PlanLimits | null>>();
  /** When the registry last failed to answer for a program. */
  readonly unreachable = new Map<ExternalAgentId, number>();
  /** Programs that do not say which version they are. */
  readonly versionless = new Set<ExternalAgentId>();
  readonly #ending = new AbortController();

  /** Aborted when everything ends. */
  get ending(): AbortSignal {
    return this.#ending.signal;
  }

  async end(): Promise<void> {
    this.#ending.abort();
    for (const { cancelled } of this.installs.values()) cancelled.abort();
    await Promise.allSettled([
      ...[...this.installs.values()].map(({ work }) => work),
      ...[...this.signIns.values()].map(async ({ signIn }) => (await signIn).cancel()),
    ]);
  }
}
