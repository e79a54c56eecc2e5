// What speaks against a hand-off. It is judged anew each time it is shown, since agents change while it waits.
import type { ActionWarning, AgentAction, Persona, ThreadMeta } from '@corvelane/protocol';
import { ONE_WHEN } from '@corvelane/protocol/model/work/tasks';
import { cronRefusal, isValidCron } from '@corvelane/protocol/util/cron';
import { personaIsActive } from '../personas/assistant.ts';
import { agentNamed, mayDispatchTo } from './collaborators.ts';
import { isTime, presentTime } from './times.ts';

/**
 * The share of the monthly budget from which a hand-off is flagged. With a budget of 50 dollars
 * the warning starts at exactly 45, since only a spend below that stays quiet.
 */
const LOW_BUDGET_SHARE = 0.9;
/**
 * Compared with the depth the new task would have, not that of the thread proposing it, so a
 * proposal made at depth 2 is the first to be flagged.
 */
const DEEP = 3;

interface Agents {
  readonly personas: readonly Persona[];
  /** In dollars by agent id. */
  readonly monthSpendUsd?: ReadonlyMap<string, number> | undefined;
}

/**
 * The dispatcher has to be passed even when it is undefined. In that case a known target is
 * refused as not being a collaborator, because nobody is there to vouch for it.
 */
interface HandOffContext extends Agents {
  readonly dispatcher: Persona | undefined;
  readonly ancestorIds: readonly string[];
  readonly spawnDepth: number;
}

type Warning = (code: ActionWarning['code'], message: string) => ActionWarning;
const hard: Warning = (code, message) => ({ code, severity: 'hard', message });
const soft: Warning = (code, message) => ({ code, severity: 'soft', message });

/**
 * Runs the checks independently, so one action can collect several warnings: at most one about the
 * target, one about the time, and any of the three about the chain. The chain checks on identity
 * need a known target, while depth and time are judged even when the agent is unknown.
 */
export function computeWarnings(action: AgentAction, context: HandOffContext): ActionWarning[] {
  const { dispatcher, personas, ancestorIds, spawnDepth } = context;
  const target = agentNamed(personas, action.agent);
  const nameOf = (id: string): string => personas.find((persona) => persona.id === id)?.name ?? id;
  const depth = spawnDepth + 1;
  // A check that finds nothing leaves undefined or false in the list, and the filter drops both.
  // None may answer null, which also has the type "object" and would slip through.
  return [
    targetWarning(action, target, context),
    target &&
      target.id === dispatcher?.id &&
      soft('self_dispatch', 'This task is being dispatched to the same agent that proposed it.'),
    target &&
      ancestorIds.includes(target.id) &&
      soft(
        'cycle_risk',
        `${target.name} is already part of this dispatch chain (${ancestorIds.map(nameOf).join(' → ')}).`,
      ),
    depth >= DEEP && soft('depth_warning', `This would be ${depth} levels deep in the dispatch chain.`),
    timeWarning(action),
  ].filter((warning) => typeof warning === 'object');
}

/**
 * The first objection wins, so the order matters: an unknown target, then a missing collaboration,
 * then an inactive agent, and only then the soft word about money. A hard refusal therefore hides
 * the budget warning.
 */
function targetWarning(
  { agent }: AgentAction,
  target: Persona | undefined,
  { dispatcher, monthSpendUsd }: HandOffContext,
): ActionWarning | undefined {
  if (!target) return hard('unknown_agent', `No agent named "${agent}" was found in this workspace.`);
  const { id, name, monthlyBudgetUsd: budget } = target;
  if (!dispatcher || !mayDispatchTo(dispatcher, target)) {
    const remedy = "Add it under Collaborators on the agent's page.";
    return hard('not_a_collaborator', `${name} is not one of this agent's collaborators. ${remedy}`);
  }
  if (!personaIsActive(target)) {
    const remedy = 'Switch it back on from its agent page.';
    return hard('agent_inactive', `${name} is inactive, so nothing can be handed to it. ${remedy}`);
  }
  const spent = monthSpendUsd?.get(id);
  // A budget that is missing or 0 counts as no limit, and an agent without a spend entry is not
  // judged. With a budget of 100, a spend of 89.99 passes and 90 warns.
  if (!budget || spent === undefined || spent < budget * LOW_BUDGET_SHARE) return undefined;
  return soft('budget_low', `${name} is near its monthly budget ($${spent.toFixed(2)} of $${budget}).`);
}

/**
 * Blank texts count as not given, so an action with a blank "at" and a valid schedule passes. When
 * both are filled in, neither is checked further.
 */
function timeWarning(action: AgentAction): ActionWarning | undefined {
  const [at, schedule] = [presentTime(action.at), presentTime(action.schedule)];
  if (at && schedule) return hard('invalid_schedule', ONE_WHEN);
  if (schedule && !isValidCron(schedule)) return hard('invalid_schedule', cronRefusal(schedule));
  return at && !isTime(at) ? hard('invalid_when', `"${at}" is not a valid ISO datetime.`) : undefined;
}

/** Where in a chain of hand-offs a proposal was made. */
interface Lineage {
  readonly dispatcherId?: string;
  readonly spawnDepth?: number;
  readonly ancestorIds?: readonly string[];
}

/**
 * The thread's own agent is put at the end of the chain. Ancestors [a] and agent b become [a, b],
 * so b proposing itself draws both the self-dispatch and the cycle warning.
 */
export const lineageForReview = (
  meta: Pick<ThreadMeta, 'agentId' | 'spawnDepth' | 'ancestorIds'> | null,
): Required<Omit<Lineage, 'dispatcherId'>> & Lineage =>
  meta
    ? {
        dispatcherId: meta.agentId,
        spawnDepth: meta.spawnDepth ?? 0,
        ancestorIds: [...(meta.ancestorIds ?? []), meta.agentId],
      }
    : { spawnDepth: 0, ancestorIds: [] };

/** What a proposal is reviewed against. */
export type ReviewContext = Agents & Lineage;

/**
 * An empty list can also mean that there was no context to judge against, not that the action
 * passed the checks.
 */
export function warningsFor(action: AgentAction, review?: ReviewContext): ActionWarning[] {
  if (!review) return [];
  const { personas, monthSpendUsd, dispatcherId, spawnDepth = 0 } = review;
  // The default applies only when the chain was left out: it then consists of the dispatcher
  // alone. An empty list that was passed in stays empty.
  const { ancestorIds = dispatcherId === undefined ? [] : [dispatcherId] } = review;
  const dispatcher = personas.find(({ id }) => id === dispatcherId);
  return computeWarnings(action, { dispatcher, personas, monthSpendUsd, ancestorIds, spawnDepth });
}
