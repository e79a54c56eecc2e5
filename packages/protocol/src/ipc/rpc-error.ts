import { textField } from '../util/objects.ts';
import type { CommandErrorCode } from '../model/cloud/cloud-resources.ts';
import type { AttentionErrorCode } from '../model/cloud/cloud-sync.ts';
import type { EngineNotice } from './engine-notices.ts';
import { INTERNAL_ERROR } from './refusal-codes.ts';

type Codes = typeof import('./refusal-codes.ts') & Pick<typeof import('./doc-channel.ts'), 'REOPEN_CONFLICT'>;
/** The engine's own codes, and those with which the cloud refuses a change. */
export type RefusalCode = Codes[keyof Codes] | EngineNotice['code'] | CommandErrorCode | AttentionErrorCode;

/** Stands in where a failure's own words must not reach the caller. */
export const REQUEST_FAILED_SENTENCE = 'Corvelane could not complete this request.';

/** A refusal that the caller should see: one plain sentence, and a code to branch on. */
export class RpcError extends Error {
  override readonly name = 'RpcError';
  readonly code: RefusalCode;
  /** Details for the caller, such as the path that was not found. */
  readonly data?: unknown;
  /** The call that failed; known on the caller's side of a port. */
  readonly method?: string;

  constructor(message: string, code: RefusalCode = INTERNAL_ERROR, data?: unknown, method?: string) {
    super(message);
    this.code = code;
    this.data = data;
    this.method = method;
  }
}

/** Whether this is one of these refusals, also where it came over a port or from the cloud. */
export const isRefusal = (failure: unknown, ...codes: readonly RefusalCode[]): boolean =>
  (codes as readonly (string | undefined)[]).includes(errorCode(failure));

/** The code of any failure that has one, be it ours, the operating system's or the cloud's. */
export const errorCode = (failure: unknown): string | undefined => textField(failure, 'code');
