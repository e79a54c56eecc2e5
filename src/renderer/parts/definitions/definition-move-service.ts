import { inject, Service } from '@angular/core';
import { errorCode, ownEntry, scopeOfPath } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { otherScope } from '../../ui/format/files.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { ToastService } from '../../ui/overlays/toast.ts';

export type DefinitionKind = 'agent' | 'skill' | 'connector';

const REFUSALS: Readonly<Record<string, (name: string) => string>> = {
  agent_running: (name) => `${name} is running. Wait for the run to finish.`,
  name_taken: () => 'Something with this name is already there.',
  permission_denied: () => 'You can read this workspace but not add to it.',
};

const moveRefusalSentence = (error: unknown, name: string): string =>
  ownEntry(REFUSALS, errorCode(error) ?? '')?.(name) ?? errorSentence(error);

/** Moves agents, skills and connectors between the workspace and the person's own folder, once the person agreed. */
@Service()
export class DefinitionMoveService {
  readonly #engine = inject(EngineService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  /** Answers its new path, or null when it stays where it is. */
  async move(path: string, name: string, what: DefinitionKind): Promise<string | null> {
    const from = scopeOfPath(path);
    if (!from) return null;
    const to = otherScope(from);
    const place = to === 'personal' ? 'personal' : 'the workspace';
    const title = `Move ${name} to ${place}?`;
    const body = to === 'personal' ? onlyYou(what) : everyoneIn(this.#engine.workspaceName() || 'this workspace');
    if (!(await this.#confirm.ask({ title, body, confirmLabel: 'Move', destructive: false }))) return null;
    try {
      const answer = await this.#engine.moveDefinition(path, to);
      this.#toast.success(`${name} moved.${pausedSentence(answer.pausedTasks)}`);
      return answer.path;
    } catch (error) {
      this.#toast.error(moveRefusalSentence(error, name));
      return null;
    }
  }
}

const everyoneIn = (workspace: string): string =>
  `Everyone in ${workspace} will see it. Its memory and sign-ins stay where they are.`;

const onlyYou = (what: DefinitionKind): string =>
  'Only you will see it, in every workspace you open.' +
  (what === 'agent' ? ' Scheduled tasks that use it pause until you choose an agent for them again.' : '');

function pausedSentence(tasks: number): string {
  if (tasks === 0) return '';
  return tasks === 1
    ? ' 1 scheduled task is paused until you choose an agent for it.'
    : ` ${tasks} scheduled tasks are paused until you choose an agent for them.`;
}
