import { inject, Service, signal } from '@angular/core';
import type { ExternalAgentCard } from '@corvelane/protocol';
import { isRefusal, type RpcError } from '@corvelane/protocol/ipc/rpc-error';
import {
  EXTERNAL_AGENT_IDS,
  type ExternalAgentId,
  type SignInMethod,
} from '@corvelane/protocol/model/agents/external-agents';
import { textField } from '@corvelane/protocol/util/objects';
import { inBackground, turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { agentPrograms } from './agent-programs.ts';
import { externalErrorSentence, probeVerdictText, programCopy, testVerdictText } from './program-words.ts';
import { withChunk } from './terminal-text.ts';

type Operation = 'install' | 'sign-in' | 'test' | 'probe' | 'sign-out' | 'remove';
type ByProgram<T> = Readonly<Partial<Record<ExternalAgentId, T>>>;

interface SignInSession {
  readonly sessionId: string;
  /** As the terminal gave it. */
  readonly said: string;
}

interface Told {
  readonly id: ExternalAgentId;
  readonly ok: boolean;
  readonly text: string;
}

/** What is done with the agent programs. It goes on while the person looks at something else. */
@Service()
export class ProgramDesk {
  readonly #engine = inject(EngineService);
  readonly #programs = agentPrograms(this.#engine);
  readonly #confirm = inject(ConfirmService);
  readonly #begin = turns();
  #shown = 0;

  readonly cards = signal<readonly ExternalAgentCard[]>([]);
  readonly running = signal<ByProgram<Operation>>({});
  readonly percentages = signal<ByProgram<number>>({});
  readonly signIns = signal<ByProgram<SignInSession>>({});
  /** What came of the last test or reading, and why something else failed. */
  readonly verdict = signal<Told | null>(null);
  readonly problem = signal<Told | null>(null);

  constructor() {
    this.#engine.join({
      offers: {},
      hears: {
        'external.changed': () => this.#refreshWhileShown(),
        'external.progress': ({ agentId, receivedBytes, totalBytes }) => {
          const isInstalling = this.running()[agentId] === 'install';
          if (isInstalling && totalBytes > 0) this.#setPercent(agentId, (receivedBytes / totalBytes) * 100);
        },
        'external.signInOutput': ({ agentId, sessionId, chunk }) => {
          const open = this.signIns()[agentId];
          if (open?.sessionId === sessionId) this.#setSignIn(agentId, { sessionId, said: withChunk(open.said, chunk) });
        },
        'external.signInDone': ({ agentId, sessionId, exitCode }) => {
          if (this.signIns()[agentId]?.sessionId === sessionId) this.signIns.update(without(agentId));
          this.#signInEnded(agentId);
          inBackground('Looking at the agent program', this.#afterSignIn(agentId, exitCode === 0));
        },
      },
    });
    // A sign-in ends with the engine that it ran in.
    this.#engine.onReconnect(() => {
      this.signIns.set({});
      EXTERNAL_AGENT_IDS.forEach(this.#signInEnded);
    });
  }

  /** Answers what to call when they are not shown any more. */
  show(): () => void {
    this.#shown += 1;
    this.verdict.set(null);
    this.problem.set(null);
    this.#refreshWhileShown();
    inBackground('Looking for newer agent programs', this.#checkUpdates());
    return () => void (this.#shown -= 1);
  }

  async install(id: ExternalAgentId, source: 'download' | 'installed' | 'update'): Promise<void> {
    this.#setPercent(id, 0);
    const isDone = await this.#run(id, 'install', () => this.#programs.externalInstall(id, source));
    this.percentages.update(without(id));
    if (isDone && this.#isSignedIn(id)) await this.probe(id);
  }

  async cancelInstall(id: ExternalAgentId): Promise<void> {
    await this.#orProblem(id, () => this.#programs.externalInstallCancel(id));
  }

  async signIn(id: ExternalAgentId, method: SignInMethod): Promise<void> {
    this.#clear(this.problem, id);
    this.#setBusy(id, 'sign-in');
    try {
      this.#setSignIn(id, { sessionId: await this.#programs.externalSignIn(id, method), said: '' });
    } catch (error) {
      this.problem.set({ id, ok: false, text: externalErrorSentence(error) });
      // Begun in another window, or before this one was loaded anew: it can be answered and ended here too.
      const sessionId = isRefusal(error, 'sign_in_running') && textField((error as RpcError).data, 'sessionId');
      if (sessionId) this.#setSignIn(id, { sessionId, said: '' });
      else this.#setIdle(id);
    }
  }

  /** The program reads what was typed once Enter is pressed. */
  async sendLine(id: ExternalAgentId, text: string): Promise<void> {
    await this.#orProblem(id, async () => {
      const open = this.signIns()[id];
      if (open) await this.#programs.externalSignInInput(open.sessionId, `${text}\r`);
    });
  }

  /** Another one can begin when the program has ended. */
  async cancelSignIn(id: ExternalAgentId): Promise<void> {
    const open = this.signIns()[id];
    this.signIns.update(without(id));
    const isCancelled = await this.#orProblem(id, async () => {
      if (open) await this.#programs.externalSignInCancel(open.sessionId);
    });
    if (!isCancelled) this.#signInEnded(id);
  }

  async signOut(id: ExternalAgentId): Promise<void> {
    await this.#run(id, 'sign-out', () => this.#programs.externalSignOut(id));
  }

  test(id: ExternalAgentId): Promise<void> {
    return this.#check(id, 'test', async () => {
      const verdict = await this.#programs.externalTest(id);
      return { ok: verdict.ok, text: testVerdictText(verdict) };
    });
  }

  /** Reads which models the plan offers. */
  async probe(id: ExternalAgentId): Promise<void> {
    if (this.running()[id]) return;
    await this.#check(id, 'probe', async () => {
      const verdict = await this.#programs.externalProbe(id);
      return { ok: verdict.ok, text: probeVerdictText(verdict) };
    });
  }

  async remove(id: ExternalAgentId): Promise<void> {
    const confirmed = await this.#confirm.ask({
      title: `Remove ${programCopy(id).label}?`,
      body: 'Removing the program keeps you signed in with the vendor. Sign out first if you want that forgotten too.',
      confirmLabel: 'Remove',
    });
    if (confirmed) await this.#run(id, 'remove', () => this.#programs.externalRemove(id));
  }

  async refresh(): Promise<void> {
    const isNewest = this.#begin();
    try {
      const cards = await this.#engine.externalState({ detect: true });
      if (isNewest()) this.cards.set(cards);
    } catch (error) {
      console.warn('the plan agents could not be read', error);
    }
  }

  async #checkUpdates(): Promise<void> {
    this.cards.set(await this.#programs.checkExternalUpdates());
  }

  async #afterSignIn(id: ExternalAgentId, succeeded: boolean): Promise<void> {
    await this.refresh();
    if (succeeded) await this.probe(id);
  }

  /** To look for programs on this computer, each is started. */
  #refreshWhileShown(): void {
    if (this.#shown > 0) void this.refresh();
  }

  async #run(id: ExternalAgentId, operation: Operation, work: () => Promise<unknown>): Promise<boolean> {
    this.#clear(this.verdict, id);
    this.#setBusy(id, operation);
    const isDone = await this.#orProblem(id, work);
    this.#setIdle(id);
    await this.refresh();
    return isDone;
  }

  async #check(
    id: ExternalAgentId,
    operation: Operation,
    work: () => Promise<{ ok: boolean; text: string }>,
  ): Promise<void> {
    await this.#run(id, operation, async () => {
      try {
        this.verdict.set({ id, ...(await work()) });
      } catch (error) {
        this.verdict.set({ id, ok: false, text: externalErrorSentence(error) });
      }
    });
  }

  /** Answers whether it was done. */
  async #orProblem(id: ExternalAgentId, work: () => Promise<unknown>): Promise<boolean> {
    this.#clear(this.problem, id);
    try {
      await work();
      return true;
    } catch (error) {
      if (!isRefusal(error, 'install_cancelled')) {
        this.problem.set({ id, ok: false, text: externalErrorSentence(error) });
      }
      return false;
    }
  }

  #isSignedIn = (id: ExternalAgentId): boolean => this.cards().some((card) => card.id === id && card.signedIn);
  #clear = (line: typeof this.verdict, id: ExternalAgentId): void =>
    line.update((told) => (told?.id === id ? null : told));
  #setBusy = (id: ExternalAgentId, operation: Operation): void =>
    this.running.update((all) => ({ ...all, [id]: operation }));
  #setIdle = (id: ExternalAgentId): void => this.running.update(without(id));
  #setPercent = (id: ExternalAgentId, percent: number): void =>
    this.percentages.update((all) => ({ ...all, [id]: Math.round(percent) }));
  #setSignIn = (id: ExternalAgentId, session: SignInSession): void =>
    this.signIns.update((all) => ({ ...all, [id]: session }));
  #signInEnded = (id: ExternalAgentId): void => {
    if (this.running()[id] === 'sign-in') this.#setIdle(id);
  };
}

const without =
  (id: ExternalAgentId) =>
  <T>(all: ByProgram<T>): ByProgram<T> => {
    const { [id]: _, ...others } = all;
    return others as ByProgram<T>;
  };
