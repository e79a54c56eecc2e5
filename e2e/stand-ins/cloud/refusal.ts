/*
 * Ends a call by throwing an error that carries a code, whose HTTP status comes from a table, with
 * 409 for codes the table leaves out, such as hold_changed.
 */
import type { RequestRefusalCode } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { CommandErrorCode } from '@corvelane/protocol/model/cloud/cloud-resources';

export type RefusalCode = CommandErrorCode | RequestRefusalCode;

const STATUS: Partial<Record<RefusalCode, number>> = {
  APP_UPDATE_REQUIRED: 426,
  UNSUPPORTED_VERSION: 400,
  INVALID_REQUEST: 400,
  permission_denied: 403,
  not_found: 404,
  workspace_deleted: 404,
  thread_deleted: 404,
  rate_limited: 429,
};

export class Refusal extends Error {
  readonly code: RefusalCode;

  constructor(code: RefusalCode, message = `The cloud refused this: ${code}.`) {
    super(message);
    this.code = code;
  }

  get status(): number {
    return STATUS[this.code] ?? 409;
  }
}

/**
 * Returning never lets callers write it after ?? and keep the narrowed type.
 */
export function refuse(code: RefusalCode, message?: string): never {
  throw new Refusal(code, message);
}
