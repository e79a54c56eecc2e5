// The assistant's offers to set up an agent or a skill. They create nothing: a card asks the person, whose "Yes" opens the
// page with the draft, and what they save there is what comes to be.
import {
  isSafeFileName,
  replacesSkillPage,
  SKILL_FILE_NAME,
  skillKeyProblem,
  withoutTrailingSlash,
} from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { Persona } from '@corvelane/protocol/model/agents/personas';
import {
  AgentDraft,
  OFFER_AGENT_TOOL,
  OFFER_SKILL_TOOL,
  SkillDraft,
  type OfferKind,
  type OpenOffer,
} from '@corvelane/protocol/model/threads/offers';
import { cronRefusal, isValidCron } from '@corvelane/protocol/util/cron';
import { tool, type ToolSet } from 'ai';
import { isBuiltInSkillKey } from '../skills/built-in/index.ts';
import { nodeAt } from '../workspace-tree.ts';
import type { ToolContext } from './context.ts';
import { awaitingReview } from './reach/review.ts';

export interface BuilderContext extends ToolContext {
  /** The conversation's offer that the person had not answered when the turn began. */
  readonly offers: { readonly open: OpenOffer | null };
  /** Of all skills but the built-in ones. */
  readonly skillKeys: readonly string[];
  /**
   * The roster that `existing` is looked up in.
   */
  readonly personas: readonly Persona[];
}

/**
 * The sentence that tells the model why a draft cannot be offered, or undefined when it can. It is
 * returned as the tool's result and not thrown.
 */
type Refusal = string | undefined;

const A: Readonly<Record<OfferKind, string>> = { agent: 'an agent', skill: 'a skill' };

const CARD =
  'The person sees one card with Yes and No. Yes opens the page filled in with what you sent, and nothing exists until ' +
  'they save it.';

/**
 * Empty for any persona but the assistant. The set keeps the state of the turn in `open`, so use
 * one set throughout a turn: a second would not know of an offer made through the first.
 */
export function builderTools(context: BuilderContext): ToolSet {
  if (context.persona.id !== ASSISTANT_ID) return {};
  let open = context.offers.open?.kind;
  // Reached only by a draft that passed its checks, so a refused draft leaves `open` as it was and
  // the model can try again.
  const offer = (kind: OfferKind, name: string) => {
    if (open) {
      return `You already offered to set up ${A[open]} and the person has not answered yet. Wait for their answer.`;
    }
    // Nothing is awaited between the check and this line, so of two calls that run side by side
    // only one can make an offer.
    open = kind;
    // Refusals are plain strings, so this object with its `kind` is what shows that an offer was
    // made.
    return { status: 'offered', kind, message: awaitingReview(`Offered to set up "${name}" as ${A[kind]}.`) };
  };
  return {
    [OFFER_AGENT_TOOL]: tool({
      description:
        `Offer to set this conversation up as a standing agent. ${CARD} Give \`existing\` an agent's id to offer an edit ` +
        'of that agent instead of a new one. Keep a new agent small, with only the tool families that the job needs.',
      inputSchema: AgentDraft,
      execute: async (draft) => (await agentRefusal(context, draft)) ?? offer('agent', draft.name),
    }),
    [OFFER_SKILL_TOOL]: tool({
      description: `Offer to write this way of working down as a reusable skill that any agent can pick up. ${CARD}`,
      inputSchema: SkillDraft,
      execute: (draft) => skillRefusal(context, draft) ?? offer('skill', draft.name),
    }),
  };
}

/**
 * The first check that fails gives the answer. The workspace tree comes last, and is fetched only
 * when the draft names spaces.
 */
async function agentRefusal(
  { engine, personas, skillKeys }: BuilderContext,
  { existing, routine, skills = [], spaces = [] }: AgentDraft,
): Promise<Refusal> {
  if (existing !== undefined && !personas.some(({ id }) => id === existing)) {
    return `There is no agent with the id ${existing}. Offer a new agent, or name one from the roster.`;
  }
  if (routine?.schedule !== undefined && !isValidCron(routine.schedule)) return cronRefusal(routine.schedule);
  // `skillKeys` leaves out the built-in skills, so naming one of those is refused here as well.
  const unknown = skills.find((key) => !skillKeys.includes(key));
  if (unknown !== undefined) {
    const keys = skillKeys.join(', ') || 'none';
    return `"${unknown}" is not a skill in this workspace. The keys you can attach are: ${keys}.`;
  }
  if (spaces.length === 0) return undefined;
  const { tree } = await engine['workspace.tree']({});
  // "Notes/" is looked up as "Notes". A file at that path counts as missing too, since a space
  // must be a folder.
  const missing = spaces.find((space) => nodeAt(tree, withoutTrailingSlash(space))?.kind !== 'directory');
  return missing === undefined
    ? undefined
    : `"${missing}" is not a folder in this workspace. Name folders that are already there.`;
}

function skillRefusal({ skillKeys }: BuilderContext, { key, files = [] }: SkillDraft): Refusal {
  const problem = skillKeyProblem(key);
  if (problem) return problem;
  // Built-in keys are not in `skillKeys`, so they need a check of their own, or a new skill could
  // take the key of a built-in one.
  if (skillKeys.includes(key) || isBuiltInSkillKey(key)) {
    return `A skill with the key /${key} already exists. Choose another key.`;
  }
  // Only the first bad file is named, so a draft with several may be refused more than once.
  const nested = files.find(({ path }) => !isSafeFileName(path));
  if (nested) {
    return `"${nested.path}" is not a plain file name. A skill's files sit flat in its folder beside ${SKILL_FILE_NAME}, so give a name with no folders in it.`;
  }
  // It would take the place of what the person read and saved.
  const page = files.find(({ path }) => replacesSkillPage(path));
  // Without such a file `page` is undefined, and that is also the answer for a draft with nothing
  // wrong.
  return (
    page && `"${page.path}" is made from the name, the description and the instructions. Leave it out of the files.`
  );
}
