// Hands work to other agents: at once where nobody needs to look, else as a proposal that the person decides.
import { z, type Persona } from '@corvelane/protocol';
import { MAX_ACTIONS_PER_TURN, type AgentAction } from '@corvelane/protocol/model/threads/run-actions';
import { tool, type ToolSet } from 'ai';
import { agentNamed, hasCollaborators, mayDispatchTo } from '../../actions/collaborators.ts';
import type { DispatchHandOff, HandOffOrigin, ProjectDispatch } from '../../actions/hand-off.ts';
import { dispatchOutcome } from '../../actions/settle.ts';
import { presentTime } from '../../actions/times.ts';
import { computeWarnings } from '../../actions/warnings.ts';
import { personaIsActive } from '../../personas/assistant.ts';
import { actorFor, type ToolContext } from '../context.ts';
import { applied, awaitingReview } from '../reach/review.ts';

/**
 * Both tools draw on this one context. With `projectDispatch` set, the tools are offered even
 * without collaborators, hand-offs start directly, and the project's guard is asked before each
 * one is dispatched.
 */
export interface DispatchContext extends ToolContext {
  readonly personas: readonly Persona[];
  readonly dispatch: DispatchHandOff;
  readonly spawnDepth: number;
  /** Agent ids up the chain of hand-offs, this agent last. */
  readonly ancestorIds: readonly string[];
  readonly monthSpendUsd?: ReadonlyMap<string, number> | undefined;
  /** Only for a project's coordinator. */
  readonly projectDispatch?: ProjectDispatch | undefined;
}

/**
 * Turns away an empty string; one made of blanks alone passes.
 */
const filled = z.string().min(1);

const HandOff = z.object({
  agent: filled.describe('the id of one of your collaborators, as listed'),
  title: filled.describe('a short name for the task'),
  prompt: filled.describe('the full instruction for that agent'),
  at: z.string().optional().describe('ISO datetime to run once at'),
  schedule: z.string().optional().describe('5-field cron to recur on'),
});

const CoordinatorHandOff = HandOff.extend({
  agent: filled.describe('your own id to do it yourself in a fresh thread, or the id of a collaborator as listed'),
  readOnly: z
    .boolean()
    .optional()
    .describe('true for a thread that only reads and reports and changes nothing; it starts at once'),
});

/**
 * An agent with neither a project nor collaborators gets no tools at all, so the model never sees
 * a hand-off it could not make.
 */
export function dispatchTools(context: DispatchContext): ToolSet {
  const { persona, projectDispatch: project } = context;
  if (!project && !hasCollaborators(persona)) return {};
  // Fingerprints of what this tool set has proposed or handed on. The set lives in the closure, so
  // the limit and the repeat check count per turn only when the tools are built anew for each
  // turn.
  const given = new Set<string>();
  return {
    create_task: tool({
      description: descriptionFor(context),
      inputSchema: (project ? CoordinatorHandOff : HandOff) as typeof CoordinatorHandOff,
      async execute({ at, schedule, readOnly, ...work }) {
        const [once, again] = [presentTime(at), presentTime(schedule)];
        // A missing time leaves its key out instead of setting it to undefined. With `at` given
        // and no `schedule`, the action has `at` only; with neither, it has no time and is meant
        // to start now.
        const when = { ...(once && { at: once }), ...(again && { schedule: again }) };
        const action: AgentAction = { type: 'CREATE_TASK', ...work, ...when, ...(readOnly && { readOnly }) };
        // `refusalOf` notes the fingerprint without awaiting anything, so of two identical calls
        // made in parallel the second already finds the note of the first. Any string it returns
        // ends the call before `handOn`.
        return refusalOf(context, action, given) ?? handOn(context, action, given);
      },
    }),
    ...(project && {
      send_to_thread: tool({
        description:
          "Continue one of the project's threads with a message: a follow-up in the same area, a correction, or the rest " +
          'of an unfinished job. The thread keeps its context and reports back when its turn ends. The threads are ' +
          'listed with their ids above.',
        inputSchema: z.object({
          thread: filled.describe('the thread id, as listed'),
          message: filled.describe('what the thread should do next'),
        }),
        // The guard's refusal is returned in place of sending. Messages to threads are not entered
        // in `given`, so neither the limit nor the repeat check applies to them.
        execute: async ({ thread, message }) =>
          (await project.guard()) ?? project.sendToThread(thread, message, originOf(context)),
      }),
    }),
  };
}

/** Whether this agent's hand-offs begin without the person's yes. */
const startsDirectly = ({ persona, projectDispatch }: DispatchContext): boolean =>
  projectDispatch !== undefined || (persona.trusted && hasCollaborators(persona));

/**
 * Asks the same `startsDirectly` as `handOn`, so the model is told of an approval exactly when its
 * call will only be a proposal.
 */
function descriptionFor(context: DispatchContext): string {
  const { projectDispatch } = context;
  const what = startsDirectly(context)
    ? `${projectDispatch ? 'Start a thread of this project: hand' : 'Hand'} work to an agent. Leave out at and schedule ` +
      'to start it now; at runs it once at that time, and schedule makes it recur on that cron.'
    : 'Propose handing work to an agent. A person approves it before anything is created or run.';
  const brief =
    'The agent knows nothing about this conversation, so everything it needs goes into the prompt. Cron examples: ' +
    '"0 9 * * 1-5" is weekdays at 9, "0 9 * * 1" is Mondays.';
  return `${what} ${brief}${rosterHint(context)}`;
}

/**
 * Lists those the agent may hand work to, without itself and without inactive agents. One named B
 * with the id agt_b appears as "B [agt_b]", and with the role Writer as "B (Writer) [agt_b]".
 */
function rosterHint({ persona, personas, projectDispatch }: DispatchContext): string {
  const roster = personas
    .filter((other) => other.id !== persona.id && mayDispatchTo(persona, other) && personaIsActive(other))
    .map(({ name, role, id }) => `${name}${role ? ` (${role})` : ''} [${id}]`)
    .join(', ');
  // An empty roster stays an empty string, so a coordinator's hint ends after its own id, while
  // any other agent falls through to the sentence that nobody is active.
  const collaborators = roster && ` Your collaborators: ${roster}.`;
  if (projectDispatch) return ` Your own id: ${persona.id}.${collaborators}`;
  return collaborators || ' None of your collaborators is active right now, so there is nobody to hand work to.';
}

/**
 * Times and `readOnly` are not part of it, and case is ignored: handing "T" with "Do it" to agt_b
 * gives "create_task|agt_b|t|do it", whatever the hour. The same work at another time therefore
 * counts as a repeat.
 */
const fingerprintOf = ({ type, agent, title, prompt }: AgentAction): string =>
  [type, agent, title, prompt].join('|').toLowerCase();

/** Why the hand-off cannot be. One that can is noted, so that it is not made again. */
function refusalOf(context: DispatchContext, action: AgentAction, given: Set<string>): string | undefined {
  const { persona, personas, ancestorIds, spawnDepth, monthSpendUsd, projectDispatch } = context;
  const direct = startsDirectly(context);
  const fingerprint = fingerprintOf(action);
  // Refused hand-offs are never added and failed ones are taken out again, so neither uses up the
  // limit. At the limit even a repeat gets this answer, since the size is checked first.
  if (given.size >= MAX_ACTIONS_PER_TURN) {
    return `You have already made ${MAX_ACTIONS_PER_TURN} dispatch calls this turn.`;
  }
  if (given.has(fingerprint)) {
    return direct
      ? 'You already did exactly this in this turn. Do not repeat it.'
      : 'You already proposed exactly this, and the person has not answered yet. Do not repeat it.';
  }

  // A coordinator is the last entry of its own chain, so starting a thread for itself would look
  // like a circle. Comparing resolved ids exempts exactly that case from the risk check below.
  const toItself = projectDispatch !== undefined && agentNamed(personas, action.agent)?.id === persona.id;
  const warnings = computeWarnings(action, { dispatcher: persona, personas, ancestorIds, spawnDepth, monthSpendUsd });
  const hard = warnings.filter(({ severity }) => severity === 'hard');
  // Hard warnings stop proposals and direct hand-offs alike, and the model gets all their messages
  // at once.
  if (hard.length > 0) return hard.map(({ message }) => message).join(' ');
  // These two risks stop only work that no person sees first. With the chain agt_c, agt_a, a
  // trusted agt_a is refused when it hands to agt_c, while an untrusted one may still propose it.
  const risks = warnings.filter(({ code }) => code === 'cycle_risk' || code === 'depth_warning');
  if (direct && !toItself && risks.length > 0) {
    const reasons = risks.map(({ message }) => message).join(' ');
    return `${reasons} Your dispatches run without review, so this one is refused. Use ask_user if a person should start it.`;
  }
  // Noted before the work is done, which is why `handOn` has to take it back when nothing comes of
  // it.
  given.add(fingerprint);
  return undefined;
}

async function handOn(context: DispatchContext, action: AgentAction, given: Set<string>) {
  const { title, agent } = action;
  // A proposal ends here: nothing is dispatched, and its fingerprint stays noted so that it is not
  // proposed twice.
  if (!startsDirectly(context)) {
    return { status: 'proposed', message: awaitingReview(`Proposed handing "${title}" to ${agent}.`) };
  }
  // Stays undefined when the guard refuses and when the guard or the dispatch throws; the
  // `finally` block goes by that. Errors still pass on to the caller.
  let result: Awaited<ReturnType<DispatchHandOff>> | undefined;
  try {
    const refused = await context.projectDispatch?.guard();
    if (refused) return refused;
    result = await context.dispatch(action, originOf(context));
  } finally {
    // What was not handed on may be tried again.
    if (!result) given.delete(fingerprintOf(action));
  }
  const outcome = dispatchOutcome({ by: actorFor(context.persona), at: new Date().toISOString(), result });
  return { status: 'dispatched', message: applied(`Handed "${title}" to ${agent}.`), outcome };
}

/**
 * `sources` is copied into a new array, so entries added to the context later do not show up in an
 * origin already given out.
 */
const originOf = ({ runId, threadId, persona, spawnDepth, ancestorIds, sources }: DispatchContext): HandOffOrigin => ({
  runId,
  threadId,
  agentId: persona.id,
  spawnDepth,
  ancestorIds,
  sources: [...sources],
});
