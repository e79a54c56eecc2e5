import { signal } from '@angular/core';
import type { NavigationExtras, Router } from '@angular/router';
import type { AgentDraft, SkillDraft } from '@corvelane/protocol';
import type { Engine } from '../engine/engine.ts';
import { errorSentence } from '../failure-sentences.ts';
import { approvedBy, type UnsavedChangesService } from './unsaved-changes-service.ts';

/** The message in a chat that offered a draft. */
interface DraftOffer {
  threadId: string;
  messageId: string;
}

/** A definition that an agent wrote and the person is to review. */
export type DefinitionDraft = { offer?: DraftOffer | undefined } & (
  | { kind: 'agent'; fields: AgentDraft }
  | { kind: 'skill'; fields: SkillDraft }
);

interface Around {
  router: Router;
  unsaved: UnsavedChangesService;
  noteOfferCreated: Engine['noteOfferCreated'];
  toastError: (message: string) => void;
}

/** The screens on which agents and skills are defined. */
export function definitions({ router, unsaved, noteOfferCreated, toastError }: Around) {
  /** Null while the skill is new. */
  const activeSkillKey = signal<string | null>(null);
  const draft = signal<DefinitionDraft | null>(null);
  const notingDraft = signal(false);
  const clearDraft = (): void => draft.set(null);

  async function leaveFor(commands: string[], extras: NavigationExtras = {}, leaving = (): void => {}): Promise<void> {
    const approval = await unsaved.preauthorizeNavigation();
    if (approval === null) return;
    clearDraft();
    leaving();
    const arrived = await router.navigate(commands, { ...extras, state: approvedBy(approval) });
    if (!arrived) unsaved.discardNavigationApproval(approval);
  }
  /** The next version of the draft on the screen takes its place without a question. */
  async function show(next: DefinitionDraft, isNextVersion: boolean, commands: string[]): Promise<void> {
    const approval = isNextVersion ? null : await unsaved.preauthorizeNavigation();
    if (!isNextVersion && approval === null) return;
    if (!isNextVersion && next.kind === 'skill') activeSkillKey.set(null);
    draft.set(next);
    await router.navigate(commands, { state: approvedBy(approval) });
    unsaved.discardNavigationApproval(approval);
  }

  return {
    activeSkillKey,
    draft: draft.asReadonly(),
    notingDraft: notingDraft.asReadonly(),
    clearDraft,
    openAgent: (id: string, { focus }: { focus?: string } = {}) =>
      leaveFor(['/agent', id], focus === undefined ? {} : { queryParams: { focus } }),
    newAgent: () => leaveFor(['/agent', 'new']),
    openSkill: (key: string | null) => leaveFor(['/skill'], {}, () => activeSkillKey.set(key)),

    openAgentDraft: (fields: AgentDraft, offer?: DraftOffer) => {
      const shown = draft();
      const isNextVersion = shown?.kind === 'agent' && shown.fields.existing === fields.existing;
      return show({ kind: 'agent', fields, offer }, isNextVersion, ['/agent', fields.existing ?? 'new']);
    },
    openSkillDraft: (fields: SkillDraft, offer?: DraftOffer) =>
      show({ kind: 'skill', fields, offer }, draft()?.kind === 'skill', ['/skill']),
    /** Tells the conversation that made the offer what became of it. */
    noteDraftSaved: async (saved: DefinitionDraft, createdId: string): Promise<void> => {
      if (draft() !== saved || !saved.offer || notingDraft()) return;
      notingDraft.set(true);
      try {
        await noteOfferCreated(saved.offer.threadId, saved.offer.messageId, createdId);
      } catch (error) {
        toastError(errorSentence(error));
      } finally {
        notingDraft.set(false);
        if (draft() === saved) clearDraft();
      }
    },
  };
}
