// The assistant's offers to turn a conversation into a standing agent, or a way of working into a skill.
import { record, z } from '../../util/schema.ts';
import { PersonaTools, Routine } from '../agents/personas.ts';

export const OFFER_AGENT_TOOL = 'offer_agent';
export const OFFER_SKILL_TOOL = 'offer_skill';

export const OfferKind = z.enum(['agent', 'skill']);
export type OfferKind = z.infer<typeof OfferKind>;

export const OfferAnswer = z.enum(['yes', 'no']);
export type OfferAnswer = z.infer<typeof OfferAnswer>;

const filled = z.string().min(1);

export const AgentDraft = record({
  name: filled,
  role: filled,
  instructions: filled,
  spaces: z.array(z.string()).optional(),
  tools: PersonaTools.optional(),
  routine: Routine.optional(),
  skills: z.array(z.string()).optional(),
  /** The id of the agent to edit instead of creating one. */
  existing: z.string().optional(),
});
export type AgentDraft = z.infer<typeof AgentDraft>;

export const SkillDraftFile = record({ path: filled, content: z.string() });
export type SkillDraftFile = z.infer<typeof SkillDraftFile>;

export const SkillDraft = record({
  name: filled,
  key: filled,
  description: filled,
  instructions: filled,
  files: z.array(SkillDraftFile).optional(),
});
export type SkillDraft = z.infer<typeof SkillDraft>;

/** What a message's metadata says of offers. */
export interface OfferMark {
  id: string;
  offerOf?: OfferKind | undefined;
  offerResolved?: string | undefined;
  offerAnswer?: OfferAnswer | undefined;
}

export interface OpenOffer {
  messageId: string;
  kind: OfferKind;
}

/** Finds the one offer that can be answered: the earliest without an answer. */
export function offersOf(marks: readonly OfferMark[]): { open: OpenOffer | null } {
  const answered = new Set(marks.filter((mark) => mark.offerAnswer).map((mark) => mark.offerResolved));
  for (const { id, offerOf } of marks) {
    if (offerOf && !answered.has(id)) return { open: { messageId: id, kind: offerOf } };
  }
  return { open: null };
}
