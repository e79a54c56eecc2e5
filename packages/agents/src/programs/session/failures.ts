// What went wrong with a program, in the words that runs and tests share.
import { stripVTControlCharacters } from 'node:util';
import { isObject, textField, type RunErrorKind } from '@corvelane/protocol';
import type { ExternalVendor } from '../vendors/vendor.ts';

const AUTH_REQUIRED = -32000;
const INTERNAL_ERROR = -32603;
const RATE_LIMITED = /rate limit|too many requests|quota|overloaded/i;

export interface FailureContext {
  /** How the program ended its turn, if it did. */
  readonly stopReason?: string;
  /** The time limit had come. */
  readonly aborted: boolean;
  readonly exitedEarly: boolean;
}

export const codeOfFailure = (failure: unknown): unknown => (isObject(failure) ? failure['code'] : undefined);

export function messageOfFailure(failure: unknown): string {
  return typeof failure === 'string' ? failure : (textField(failure, 'message') ?? '');
}

/** `failure` is absent for a turn that the program ended in another way than as done. */
export function classifyExternalError(
  failure: unknown,
  vendor: Pick<ExternalVendor, 'classify'>,
  { stopReason, aborted, exitedEarly }: FailureContext,
): RunErrorKind {
  const code = codeOfFailure(failure);
  if (aborted && (code === 'cancel_ignored' || code === 'deadline')) return 'timeout';
  const known = vendor.classify(failure, stopReason);
  if (known) return known;
  if (code === AUTH_REQUIRED) return 'auth_missing';
  if (stopReason === 'max_turn_requests') return 'step_limit';
  if (stopReason === 'max_tokens') return 'context_exceeded';
  if (stopReason === 'cancelled') return aborted ? 'timeout' : 'unknown';
  if (code === 'ENOENT') return 'agent_missing';
  if (RATE_LIMITED.test(messageOfFailure(failure))) return 'rate_limited';
  return exitedEarly ? 'transport' : 'unknown';
}

/** What stands behind "Internal error", if the program says it. */
export function internalErrorDetail(failure: unknown): string | null {
  const message = messageOfFailure(failure);
  if (codeOfFailure(failure) !== INTERNAL_ERROR || message === 'Internal error') return null;
  return message.replace(/^Internal error:\s*/, '') || null;
}

/** Empty when there is nothing worth telling the person. */
export function failureMessage(vendor: Pick<ExternalVendor, 'failureDetail'>, failure: unknown): string {
  const detail = vendor.failureDetail?.(failure) ?? internalErrorDetail(failure);
  return detail ?? (codeOfFailure(failure) === INTERNAL_ERROR ? '' : messageOfFailure(failure));
}

const ADAPTER_TAIL_LINES = 5;
const ADAPTER_TAIL_CHARS = 400;
const TAIL_WORTH_LOGGING: ReadonlySet<RunErrorKind> = new Set(['transport', 'unknown', 'plan_limit']);

/** The last lines of a program's error output in one, without the token that it was given. */
export function adapterTail(tail: string, bearer = ''): string {
  const shown = stripVTControlCharacters(tail);
  const lines = (bearer ? shown.replaceAll(bearer, '***') : shown).split('\n').map((line) => line.trim());
  return lines.filter(Boolean).slice(-ADAPTER_TAIL_LINES).join(' ').slice(-ADAPTER_TAIL_CHARS);
}

export function warnAdapterTail(agentId: string, kind: RunErrorKind, tail: string, bearer?: string): void {
  const said = TAIL_WORTH_LOGGING.has(kind) && adapterTail(tail, bearer);
  if (said) console.warn(`[external_adapter_output] ${agentId}`, { kind, said });
}
