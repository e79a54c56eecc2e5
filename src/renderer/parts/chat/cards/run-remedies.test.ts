import { expect, test } from 'vitest';
import { remedyPlacement, runRemedy } from './run-remedies.ts';

type Trouble = Parameters<typeof runRemedy>[0];
const failed = (errorKind: string, more = {}): Partial<Trouble> => ({ run: { status: 'failed', errorKind, ...more } });
const stopped = (errorKind: string, more = {}): Partial<Trouble> => ({
  run: { status: 'stopped', errorKind, ...more },
});
const refused = (sendErrorCode: string | null): Partial<Trouble> => ({ sendError: 'No.', sendErrorCode });
const onProgram = { modelRef: 'codex:default' };

test.each<[Partial<Trouble>, object | null]>([
  [{}, null],
  [{ run: { status: 'succeeded', needsReconnect: [] } }, null],
  [
    { run: { status: 'succeeded', needsReconnect: ['Mail', 'Maps'] } },
    { text: 'Reconnect Mail, Maps in Integrations.', action: 'integrations' },
  ],
  [{ run: { status: 'cancelled' } }, { text: 'Stopped.', action: 'continue' }],
  [
    { ...failed('auth_missing', onProgram), configured: false },
    { text: 'AI not connected. Connect it in Settings.', action: 'settings', again: 'retry' },
  ],
  [failed('auth_missing'), { text: 'No API key is set for this model yet.', action: 'settings', again: 'retry' }],
  [
    failed('auth_missing', onProgram),
    { text: 'Sign in to the agent under Settings → AI providers.', action: 'settings', again: 'retry' },
  ],
  [
    { ...failed('auth_expired', onProgram), configured: false },
    {
      text: 'Your sign-in has expired. Sign in again under Settings → AI providers.',
      action: 'settings',
      again: 'retry',
    },
  ],
  [failed('transport', onProgram), { text: 'The agent program stopped before it was done.', action: 'retry' }],
  [stopped('step_limit'), { text: 'The run hit its step limit before finishing.', action: 'continue' }],
  [
    stopped('context_exceeded'),
    { text: 'This conversation got too long for the model.', action: 'new-chat', again: 'continue' },
  ],
  [
    stopped('budget_exceeded', { budgetStop: { scope: 'month', limitUsd: 5 } }),
    { text: 'The budget cap stopped this run.', action: 'budgets', again: 'continue', focus: 'monthly-budget' },
  ],
  [
    stopped('budget_exceeded'),
    { text: 'The budget cap stopped this run.', action: 'budgets', again: 'continue', focus: 'budgets' },
  ],
  [
    failed('budget_exceeded', { budgetStop: { scope: 'month', limitUsd: 5 } }),
    { text: 'The budget cap stopped this run.', action: 'budgets', again: 'retry', focus: 'monthly-budget' },
  ],
  [
    failed('budget_exceeded'),
    { text: "The provider's spending cap for this key is reached.", action: 'settings', again: 'retry' },
  ],
  [failed('agent_session_lost'), { text: 'The run failed.', action: 'retry' }],
  [failed('constructor'), { text: 'The run failed.', action: 'retry' }],
  [refused('unknown_agent'), { text: 'No.' }],
  [refused('signed_out'), { text: 'No.', action: 'sign-in', again: 'retry' }],
  [
    { ...failed('transport'), ...refused('follow_lost') },
    { text: 'No.', action: 'follow' },
  ],
  [refused(null), { text: 'No.', action: 'retry' }],
])('%j', (trouble, remedy) => {
  expect(runRemedy({ run: null, configured: true, ...trouble })).toEqual(remedy);
});

test('the own words of a run are shown where they help', () => {
  const kinds = ['plan_limit', 'transport', 'auth_expired', undefined];
  expect(kinds.map((kind) => remedyPlacement(kind, true))).toEqual(['inline', 'details', 'none', 'details']);
});
