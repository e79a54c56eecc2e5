import { textField } from '../util/objects.ts';

export const INVALID_PARAMS = 'invalid_params';
export const INTERNAL_ERROR = 'internal';
export const UNKNOWN_METHOD = 'unknown_method';
/** What was asked for needs a service that is not there. */
export const NOT_AVAILABLE = 'not_available';

/** Stands in where a failure's own words must not reach the caller. */
export const REQUEST_FAILED_SENTENCE = 'Corvelane could not complete this request.';

/** A refusal that the caller should see: one plain sentence, and a code to branch on. */
export class RpcError extends Error {
  override readonly name = 'RpcError';
  readonly code: string;
  /** Details for the caller, such as the path that was not found. */
  readonly data?: unknown;
  /** The call that failed; known on the caller's side of a port. */
  readonly method?: string;

  constructor(message: string, code: string = INTERNAL_ERROR, data?: unknown, method?: string) {
    super(message);
    this.code = code;
    this.data = data;
    this.method = method;
  }
}

/** The code of any failure that has one, be it ours, the operating system's or the cloud's. */
export const errorCode = (failure: unknown): string | undefined => textField(failure, 'code');
