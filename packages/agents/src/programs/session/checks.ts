// Two short checks of an installed program: which models the person's plan offers, and whether a turn gets an answer.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import type { ModelInfo, RunErrorKind } from '@corvelane/protocol';
import { vendorFor } from '../vendors/index.ts';
import { classifyExternalError, failureMessage } from './failures.ts';
import { inPlainSession, type InstalledProgram, type PlainSession } from './plain-session.ts';

/**
 * The time limit covers the whole check, including the start of the program; the other two values
 * are handed on to the session.
 */
const PROBE = {
  sessionKey: 'model-probe',
  systemPrompt: 'Corvelane is reading the models this plan offers.',
  timeoutMs: 30_000,
};
const TEST = {
  sessionKey: 'test-turn',
  systemPrompt: 'You are being tested by Corvelane. Reply with exactly: ok',
  timeoutMs: 60_000,
};

interface CheckVerdict {
  /**
   * Tells that the turn came to its normal end, even with an empty answer.
   */
  readonly ok: boolean;
  /** The program's answer, or why there is none. */
  readonly message: string;
  /**
   * Set only when ok is false.
   */
  readonly errorKind?: RunErrorKind;
  /**
   * Also filled when a turn stopped early, because the session had already told them. Empty when
   * the session itself failed.
   */
  readonly models: ModelInfo[];
}

/** Sends no prompt, so it costs the person nothing. */
export const probeModels = (program: InstalledProgram): Promise<CheckVerdict> =>
  check(program, PROBE, async () => ({ message: '' }));

export const runTestTurn = (program: InstalledProgram): Promise<CheckVerdict> =>
  check(program, TEST, async ({ ask, said }) => {
    // The answer is read only after the turn has stopped, when its pieces are together.
    const { stopReason } = await ask('Reply with the single word: ok');
    return { message: said().trim() || 'The agent answered nothing.', stopReason };
  });

async function check(
  program: InstalledProgram,
  { timeoutMs, ...prompt }: typeof TEST,
  ask: (session: PlainSession) => Promise<{ message: string; stopReason?: string }>,
): Promise<CheckVerdict> {
  const vendor = vendorFor(program.agentId);
  // The clock starts here, before the program does, so a slow start uses up the same time.
  const deadline = AbortSignal.timeout(timeoutMs);
  // Looks at the deadline when a failure is classified, not when this is defined, so a failure
  // after the time ran out is seen as such.
  const kindOf = (failure: unknown, exitedEarly = false, stopReason?: string): RunErrorKind =>
    classifyExternalError(failure, vendor, { stopReason, aborted: deadline.aborted, exitedEarly });
  return inPlainSession(
    program,
    {
      ...prompt,
      deadline,
      // Each request for permission is answered with the vendor's own option to refuse, so a check
      // lets the program do nothing.
      onPermission: ({ options }) => ({
        outcome: { outcome: 'selected', optionId: vendor.permissionOptionFor('refuse', options) },
      }),
    },
    async (session) => {
      // The probe gives no stop reason, which counts here as a normal end.
      const { message, stopReason = 'end_turn' } = await ask(session);
      const models = modelsFrom(vendor.modelConfigId, session.configOptions);
      if (stopReason === 'end_turn') return { ok: true, message, models };
      // Nothing was thrown, so the kind has to come from the stop reason: 'max_turn_requests'
      // becomes 'step_limit'.
      return { ok: false, message, errorKind: kindOf(undefined, session.agent.hasExited(), stopReason), models };
    },
    (error, agent) => ({
      ok: false,
      message: failureMessage(vendor, error),
      errorKind: kindOf(error, agent?.hasExited()),
      models: [],
    }),
  );
}

/** The models that a session offers, in their order and out of their groups. */
function modelsFrom(modelConfigId: string, configOptions: readonly SessionConfigOption[]): ModelInfo[] {
  const option = configOptions.find(({ id }) => id === modelConfigId);
  // A missing option, or one that is no list of choices, gives no models instead of a failure.
  if (option?.type !== 'select') return [];
  // Entries may be groups or plain choices: a group of A and B followed by C becomes A, B, C.
  const choices = option.options.flatMap((entry) => ('group' in entry ? entry.options : [entry]));
  return choices.map(({ value, name }) => ({ id: value, label: name }));
}
