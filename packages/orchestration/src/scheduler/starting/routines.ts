import type { StartedTurn } from '@corvelane/agents/orchestrator/orchestrator';
import { personaIsActive } from '@corvelane/agents/personas/assistant';
import { routineRunPrompt } from '@corvelane/agents/prompt/recurring-work';
import {
  AGENT_INACTIVE,
  type FiredEvent,
  type Persona,
  ROUTINE_RUNNING,
  RpcError,
  UNKNOWN_AGENT,
} from '@corvelane/protocol';
import { inBackground } from '../../background.ts';
import { routineKey } from '../../job-times.ts';
import { nowOf, type SchedulerState } from '../state.ts';
import { runEnded } from '../steps/endings.ts';
import { previousRuns } from '../steps/previous-runs.ts';
import { automaticTitle } from '../steps/titles.ts';

interface RoutineFire {
  readonly persona: Persona;
  readonly personas: readonly Persona[];
  /** What woke it; none when its time came, or when the person wants it. */
  readonly events?: readonly FiredEvent[];
}

/** Answers once its run has started. Until that run ends, the routine hears of no further event. */
export async function fireRoutine(
  state: SchedulerState,
  { persona, personas, events = [] }: RoutineFire,
): Promise<StartedTurn> {
  const { matcher, orchestrator, jobs, firing, causes } = state;
  const key = routineKey(persona.id);
  const now = nowOf(state);
  const byEvent = events.length > 0;
  const chain = byEvent ? causes.waking(key, events) : undefined;
  firing.add(key);
  matcher.runStarted(key);
  try {
    const turn = await orchestrator.start({
      persona,
      personas,
      prompt: routineRunPrompt(persona, events),
      trigger: byEvent ? 'event' : 'routine',
      title: automaticTitle(`${persona.name} routine`, new Date(now)),
      previousRuns: previousRuns(state, { agentId: persona.id }),
      onStarted: (run) => causes.runStarted(run, chain),
      onEnded: (run) => runEnded(state, run),
    });
    // Only now: a time whose run did not come about is still to be kept, or shown as missed.
    await jobs.stampFire(key, now, { movesCron: !byEvent });
    const ended = (): void => matcher.runEnded(key);
    inBackground(turn.finished.finally(ended), `the routine of ${persona.name} did not end well`);
    return turn;
  } catch (error) {
    matcher.runEnded(key);
    throw error;
  } finally {
    firing.delete(key);
  }
}

/** The person's own start asks neither for a switch nor for a schedule. */
export async function runRoutineNow(state: SchedulerState, agentId: string): Promise<string> {
  const personas = await state.orchestrator.personas();
  const persona = personas.find(({ id }) => id === agentId);
  if (!persona) throw new RpcError(`unknown agent: ${agentId}`, UNKNOWN_AGENT);
  if (!personaIsActive(persona)) throw new RpcError(`agent is inactive: ${agentId}`, AGENT_INACTIVE);
  const key = routineKey(agentId);
  if (state.matcher.isLive(key) || state.firing.has(key)) {
    throw new RpcError(`routine already running: ${agentId}`, ROUTINE_RUNNING);
  }
  return (await fireRoutine(state, { persona, personas })).runId;
}
