// A connector's tool as a model can call it. No session opens before it does.
import type { CachedToolDefinition, Connector } from '@corvelane/protocol';
import { sha256Hex } from '@corvelane/protocol/util/digest';
import { reasonOf } from '@corvelane/storage';
import type { Tool, ToolExecuteFunction } from 'ai';
import type { ResultSpill } from '../../context/result-caps.ts';
import { canonicalJson } from '../../runtime/calls/canonical-json.ts';
import type { ActionLedger, ConnectorSessions } from '../connector-setup.ts';
import { boundServerText } from '../prompt/server-text.ts';
import { isUnauthorized, reconnectSentence } from '../sessions/session-error.ts';
import { checkedInput } from './input-schema.ts';
import { answerForModel, capConnectorResult, errorResult } from './tool-result.ts';

type Execute = ToolExecuteFunction<Record<string, unknown>, unknown, never>;
type Call = Parameters<Execute>;

interface ToolSurroundings {
  readonly pool: ConnectorSessions;
  /** Remembers the calls of a tool that changes something. */
  readonly ledger?: { readonly ledger: ActionLedger; readonly runId: string } | undefined;
  readonly cap: number;
  readonly spill: ResultSpill;
  readonly seesPictures: boolean;
  /** Told that the person has to sign in again. */
  readonly onRefused: () => void;
}

export function connectorTool(
  connector: Connector,
  definition: CachedToolDefinition,
  surroundings: ToolSurroundings,
): Tool {
  const { pool, ledger, cap, spill } = surroundings;
  const ask: Execute = (input, { abortSignal }) => pool.callTool(connector, definition.name, input, abortSignal);
  const recorded = ledger ? recordedAction(connector, definition.name, ask, ledger) : ask;
  const capped: Execute = async (input, options) =>
    capConnectorResult(await recorded(input, options), { cap, key: options.toolCallId, spill });
  return {
    description: boundServerText(definition.description ?? ''),
    inputSchema: checkedInput(definition),
    execute: neverThrowing(connector.name, capped, surroundings),
    toModelOutput: ({ output }) => answerForModel(surroundings.seesPictures)(output),
  } as Tool;
}

/** A connector that fails costs its call a sentence, and the turn nothing. */
const neverThrowing =
  (name: string, execute: Execute, { pool, onRefused }: ToolSurroundings): Execute =>
  async (...call: Call) => {
    const late = Promise.withResolvers<unknown>();
    const { callTimeoutMs } = pool;
    const sentence = `${name} did not answer within ${Math.round(callTimeoutMs / 1_000)} seconds`;
    const timer = setTimeout(() => late.resolve(errorResult(sentence)), callTimeoutMs);
    try {
      return await Promise.race([execute(...call), late.promise]);
    } catch (error) {
      const reason = reasonOf(error);
      if (!isUnauthorized(error)) return errorResult(reason.startsWith(`${name} `) ? reason : `${name}: ${reason}`);
      onRefused();
      return errorResult(reconnectSentence(name));
    } finally {
      clearTimeout(timer);
    }
  };

const uncertainActionText = (name: string): string =>
  `${name} may already have done this. Check it before asking again.`;

/** Keeps a turn that is run again from repeating a change whose outcome nobody knows. */
const recordedAction =
  (
    { id, name }: Connector,
    tool: string,
    execute: Execute,
    { ledger, runId }: NonNullable<ToolSurroundings['ledger']>,
  ): Execute =>
  async (input, options) => {
    const key = sha256Hex(canonicalJson({ connectorId: id, tool, input }) ?? options.toolCallId);
    const entry = await ledger.begin({ runId, connectorId: id, tool, key, toolCallId: options.toolCallId });
    if (entry.kind === 'done') return entry.output;
    if (entry.kind === 'uncertain') return errorResult(uncertainActionText(name));
    try {
      const output = await execute(input, options);
      await entry.settle({ kind: 'done', output });
      return output;
    } catch (error) {
      // A refused call never reached the server. After any other failure it may have been done all the same.
      if (isUnauthorized(error)) await entry.settle({ kind: 'not_sent' });
      throw error;
    }
  };
