import { type AgentRun, ownEntry, type RunErrorKind } from '@corvelane/protocol';
import { externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';

// What a person is told when a run ended badly or a message was not sent, and the step most likely to help.

export type RemedyAction =
  | 'settings'
  | 'retry'
  | 'continue'
  | 'follow'
  | 'integrations'
  | 'sign-in'
  | 'new-chat'
  | 'agent'
  | 'budgets'
  | 'usage';

/** Where the run's own message stands: nowhere, under the sentence, or folded away. */
type MessagePlacement = 'none' | 'inline' | 'details';

interface ErrorRemedy {
  text: string;
  action: RemedyAction;
  message: MessagePlacement;
}

export interface Remedy {
  text: string;
  action?: RemedyAction;
  /** A second way on. */
  again?: RemedyAction;
  /** The part of the agent's page that "budgets" opens. */
  focus?: 'budgets' | 'monthly-budget';
}

const row = (text: string, action: RemedyAction, message: MessagePlacement = 'none'): ErrorRemedy => ({
  text,
  action,
  message,
});

const UNKNOWN = row('The run failed.', 'retry', 'details');

const RUN_ERROR_REMEDIES: Readonly<Partial<Record<RunErrorKind, ErrorRemedy>>> = {
  auth_missing: row('No API key is set for this model yet.', 'settings'),
  auth_expired: row('Your API key was rejected.', 'settings'),
  rate_limited: row('Too many requests just now. Wait a moment and try again.', 'retry'),
  provider_spend_cap: row("The provider's spending cap for this key is reached.", 'settings'),
  plan_limit: row("This agent's plan has reached its usage limit for now.", 'usage', 'inline'),
  context_exceeded: row('This conversation got too long for the model.', 'new-chat'),
  budget_exceeded: row('The budget cap stopped this run.', 'budgets', 'inline'),
  step_limit: row('The run hit its step limit before finishing.', 'continue', 'inline'),
  tool_loop: row('The agent repeated the same step five times, so it was stopped.', 'continue'),
  transport: row('A network problem interrupted the run.', 'retry', 'details'),
  timeout: row('The run timed out.', 'continue', 'inline'),
  interrupted: row('The app closed before this run finished.', 'continue'),
  model_unavailable: row('The chosen model is not available.', 'agent'),
  agent_missing: row('The agent is not installed. Install it under Settings → AI providers.', 'settings'),
  unknown: UNKNOWN,
};
const NOT_CONNECTED_REMEDY = row('AI not connected. Connect it in Settings.', 'settings');

/** For runs on an agent program of another maker, which ends by itself and has no API key. */
const PROGRAM_STOPPED = 'The agent program stopped before it was done.';
const PROGRAM_SIGN_IN: Readonly<Record<string, string>> = {
  auth_missing: 'Sign in to the agent under Settings → AI providers.',
  auth_expired: 'Your sign-in has expired. Sign in again under Settings → AI providers.',
};

/** By the code of a refused message; null where no step helps. */
const SEND_ERROR_ACTIONS: Readonly<Record<string, RemedyAction | null>> = {
  signed_out: 'sign-in',
  follow_lost: 'follow',
  provider_key_missing: 'settings',
  agent_inactive: 'agent',
  unknown_agent: null,
  run_active: null,
};

const ACTION_LABELS: Readonly<Record<RemedyAction, string>> = {
  settings: 'Open Settings',
  retry: 'Try again',
  continue: 'Keep going',
  follow: 'Try again',
  integrations: 'Open Integrations',
  'sign-in': 'Sign in',
  'new-chat': 'Start a new chat',
  agent: 'Open the agent',
  budgets: 'Open budgets',
  usage: 'Open usage',
};
export const remedyActionLabel = (action: RemedyAction): string => ACTION_LABELS[action];

const isNotConnected = (kind: string | undefined, configured: boolean): boolean =>
  kind === 'auth_missing' && !configured;

function remedyFor(kind: string | undefined, configured: boolean): ErrorRemedy {
  if (isNotConnected(kind, configured)) return NOT_CONNECTED_REMEDY;
  return ownEntry<ErrorRemedy | undefined>(RUN_ERROR_REMEDIES, kind ?? '') ?? UNKNOWN;
}

export const remedyPlacement = (kind: string | undefined, configured: boolean): MessagePlacement =>
  remedyFor(kind, configured).message;

const TRIES_AGAIN: readonly (RemedyAction | undefined)[] = ['retry', 'continue', 'follow'];
const withAgain = (remedy: Remedy, again: RemedyAction): Remedy =>
  TRIES_AGAIN.includes(remedy.action) ? remedy : { ...remedy, again };

type EndedRun = Pick<AgentRun, 'status'> &
  Partial<Pick<AgentRun, 'errorKind' | 'errorMessage' | 'needsReconnect' | 'budgetStop' | 'modelRef'>>;

interface Trouble {
  run: EndedRun | null;
  sendError?: string | null;
  sendErrorCode?: string | null;
  /** Whether the person has any way to reach a model. */
  configured: boolean;
}

/** Null when there is nothing to say. */
export function runRemedy({ run, sendError, sendErrorCode, configured }: Trouble): Remedy | null {
  if (sendError) {
    const action = ownEntry(SEND_ERROR_ACTIONS, sendErrorCode ?? '');
    return action === null ? { text: sendError } : withAgain({ text: sendError, action: action ?? 'retry' }, 'retry');
  }
  if (!run) return null;
  const { status, needsReconnect = [], errorKind, modelRef = '', budgetStop } = run;
  if (status === 'succeeded') {
    if (!needsReconnect.length) return null;
    return { text: `Reconnect ${needsReconnect.join(', ')} in Integrations.`, action: 'integrations' };
  }
  if (status === 'cancelled') return { text: 'Stopped.', action: 'continue' };

  const again = status === 'failed' ? 'retry' : 'continue';
  const signIn = ownEntry(PROGRAM_SIGN_IN, errorKind ?? '');
  if (signIn && externalAgentOf(modelRef) && !isNotConnected(errorKind, configured)) {
    return withAgain({ text: signIn, action: 'settings' }, again);
  }
  if (errorKind === 'transport' && externalAgentOf(modelRef)) return { text: PROGRAM_STOPPED, action: 'retry' };
  // A budget that the person set always tells its limit. Without one, it was the provider that wanted more money.
  const isProviders = errorKind === 'budget_exceeded' && status === 'failed' && !budgetStop;
  const { text, action } = remedyFor(isProviders ? 'provider_spend_cap' : errorKind, configured);
  const focus = budgetStop?.scope === 'month' ? 'monthly-budget' : 'budgets';
  return withAgain({ text, action, ...(action === 'budgets' && { focus }) }, again);
}
