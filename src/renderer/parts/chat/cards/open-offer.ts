import type { Persona } from '@corvelane/protocol';
import {
  AgentDraft,
  OFFER_AGENT_TOOL,
  OFFER_SKILL_TOOL,
  offersOf,
  type OfferKind,
  SkillDraft,
} from '@corvelane/protocol/model/threads/offers';
import { parsedJson } from '../steps/parsed-json.ts';
import type { TranscriptEntry } from '../transcript/transcript-model.ts';

interface Offered<Kind extends OfferKind, Draft> {
  kind: Kind;
  /** The message that made the offer, and the step under which its card stands. */
  messageId: string;
  toolCallId: string;
  draft: Draft;
}
/** An agent's offer to set something up that waits for its answer. */
export type OpenOffer = Offered<'agent', AgentDraft> | Offered<'skill', SkillDraft>;

export function openOffer(entries: readonly TranscriptEntry[]): OpenOffer | null {
  const open = offersOf(entries).open;
  const tool = open?.kind === 'agent' ? OFFER_AGENT_TOOL : OFFER_SKILL_TOOL;
  const step = entries
    .find(({ id }) => id === open?.messageId)
    ?.parts.find((part) => part.kind === 'tool' && part.name === tool);
  if (!open || step?.kind !== 'tool' || !step.toolCallId) return null;
  const place = { messageId: open.messageId, toolCallId: step.toolCallId };
  const input = parsedJson(step.input);
  if (open.kind === 'agent') {
    const { data: draft } = AgentDraft.safeParse(input);
    return draft ? { kind: 'agent', ...place, draft } : null;
  }
  const { data: draft } = SkillDraft.safeParse(input);
  return draft ? { kind: 'skill', ...place, draft } : null;
}

export function offerQuestion({ kind, draft }: OpenOffer, personas: readonly Persona[]): string {
  if (kind === 'skill') return 'Set this up as a skill?';
  if (draft.existing === undefined) return 'Set this up as an agent?';
  const name = personas.find(({ id }) => id === draft.existing)?.name ?? draft.name;
  return `Add this to ${name}?`;
}
