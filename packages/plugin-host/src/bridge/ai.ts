/*
 * Puts a plugin's question to a language model within limits of rate, time and money, and accounts
 * for what it cost. A request passes the permission check first; then each question takes a turn
 * in the shared `use`, waits at its gate, is checked against the budget and runs against a
 * deadline. With a schema, the answer is parsed and judged, and a misfit leads to one further
 * question. The costs of answered calls gather in one list per request, which goes to the ledger
 * whatever the outcome. Until that write succeeds, they stay in `unrecordedUsd` for the next
 * budget check.
 */
import { errorCode } from '@corvelane/protocol';
import { OWN_ENDPOINT_MODEL_FAILED } from '@corvelane/protocol/ipc/refusal-codes';
import { CvlError, errorMessage } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { HostFunctions } from '../host-functions.ts';
import type { Json } from '../marshal.ts';
import type { PluginAiUse } from './ai-use.ts';
import { text } from './arguments.ts';
import { assertAllowed, type BridgeContext } from './context.ts';
import { withJsonSchema, type JsonSchema } from './json-schema.ts';
import type { PluginAiCall, PluginAiModel } from './neighbours.ts';

const PLUGIN_AI_TIMEOUT_MS = 120_000;
const SCHEMA_INSTRUCTION =
  'Respond with ONLY a single JSON value satisfying this JSON Schema — no prose, no markdown code fence:\n\n';
const FENCED = /^```(?:json)?([\s\S]*)```$/;

export function aiFunctions(context: BridgeContext, use: PluginAiUse): HostFunctions {
  const { pluginId, session, neighbours } = context;
  const { ai } = neighbours;

  async function callModel(prompt: string, calls: PluginAiCall[], invocationId: string | null): Promise<string> {
    // Taken before the gate, so calls that still wait there already count towards the rate, and
    // one over the limit fails without queueing.
    use.takeTurn();
    return use.gate.run(async () => {
      const model = await ai.model(pluginId);
      const over = await ai.check(pluginId, use.unrecordedUsd, model.funding);
      if (over)
        throw new CvlError(
          `this plugin's monthly AI budget of $${usd(over.capUsd)} is spent ($${usd(over.spentUsd)} used) — raise plugins.monthlyBudgetUsd in the workspace settings`,
          'budget-exceeded',
        );
      const { costUsd, modelRef, text: answer } = await answerInTime(prompt, model);
      const { funding } = model;
      // Noted as soon as the answer is there, so that it is paid for even if the answer later
      // proves unusable.
      calls.push({ modelRef, costUsd, funding, ...(invocationId !== null && { invocationId }) });
      if (funding === 'allowance') use.unrecordedUsd += costUsd;
      return answer;
    });
  }

  async function answerInTime(prompt: string, model: PluginAiModel) {
    const deadline = new AbortController();
    const late = Promise.withResolvers<never>();
    const timer = setTimeout(() => {
      // Aborting comes first: the catch below tells a timeout by the aborted signal, whichever of
      // the two promises rejects.
      deadline.abort();
      late.reject(new Error('late'));
    }, PLUGIN_AI_TIMEOUT_MS);
    try {
      // The race ends the wait even when the model call ignores its signal.
      return await Promise.race([ai.prompt(pluginId, prompt, deadline.signal, model), late.promise]);
    } catch (error) {
      if (deadline.signal.aborted)
        throw new CvlError(
          `the model call did not answer within its ${PLUGIN_AI_TIMEOUT_MS} ms deadline`,
          'plugin-error',
        );
      if (error instanceof CvlError) throw error;
      // The plugin learns that its own endpoint failed, but not the error's words.
      const own = errorCode(error) === OWN_ENDPOINT_MODEL_FAILED;
      throw new CvlError(
        own ? 'the model call failed' : `the model call failed: ${errorMessage(error)}`,
        'plugin-error',
      );
    } finally {
      clearTimeout(timer);
    }
  }

  async function record(calls: readonly PluginAiCall[]): Promise<void> {
    if (calls.length === 0) return;
    const spent = calls.reduce((sum, { costUsd, funding }) => (funding === 'allowance' ? sum + costUsd : sum), 0);
    try {
      await ai.record(pluginId, calls);
      // Takes off just what these calls added. With 0.01 left from an earlier failed write and
      // 0.02 spent now, 0.03 goes back to 0.01.
      use.unrecordedUsd = Math.max(0, use.unrecordedUsd - spent);
    } catch {
      // The amount stays in `unrecordedUsd`, and so goes on to count.
      if (spent > 0)
        neighbours.emitStatus(
          pluginId,
          `Spent $${usd(spent)} on a model call that could not be written to this workspace's spend ledger — it still counts against the monthly cap until the app restarts`,
        );
    }
  }

  return {
    async aiPrompt([first, schema = null]) {
      assertAllowed(context, 'ai', 'use cvl.ai');
      const prompt = text(first, 'prompt');
      const { invocationId } = session;
      const calls: PluginAiCall[] = [];
      const ask = (question: string): Promise<string> => callModel(question, calls, invocationId);
      try {
        if (schema === null) return await ask(prompt);
        return await withJsonSchema(schema, (judge) => askForJson(ask, prompt, schema, judge));
      } finally {
        await record(calls);
      }
    },
  };
}

/** Gives the model one more try when its answer does not fit. */
async function askForJson(
  ask: (prompt: string) => Promise<string>,
  prompt: string,
  schema: Json,
  judge: JsonSchema,
): Promise<Json> {
  const question = `${prompt}\n\n${SCHEMA_INSTRUCTION}${JSON.stringify(schema)}`;
  const first = await readAnswer(await ask(question), judge);
  if ('value' in first) return first.value;
  const again = `${question}\n\nYour previous answer was invalid (${first.problem}). Reply again with ONLY the corrected JSON value.`;
  const second = await readAnswer(await ask(again), judge);
  if ('value' in second) return second.value;
  throw new CvlError(
    `the model's answer did not match the given schema after a retry: ${second.problem}`,
    'ai-invalid-output',
  );
}

async function readAnswer(answer: string, judge: JsonSchema): Promise<{ value: Json } | { problem: string }> {
  const trimmed = answer.trim();
  let value: Json;
  try {
    // The captured text keeps its line breaks, which JSON.parse accepts around a value. An answer
    // without a fence is parsed whole.
    value = JSON.parse(FENCED.exec(trimmed)?.[1] ?? trimmed) as Json;
  } catch (error) {
    return { problem: `not valid JSON (${errorMessage(error)})` };
  }
  const problem = await judge.problemWith(value);
  return problem === null ? { value } : { problem };
}

/** Cents, and below one cent as much as four places show. */
export function usd(amount: number): string {
  // The small addend keeps a product that falls just under a whole number from losing a unit.
  // 0.0042 gives 42 and reads "0.0042"; 0.00001 gives 0 and reads "0.00".
  const shown = Math.floor(amount * 10_000 + 1e-9) / 10_000;
  return shown === 0 || shown >= 0.01 ? shown.toFixed(2) : shown.toFixed(4).replace(/0+$/, '');
}
