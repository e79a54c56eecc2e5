// How guest code can fail its host. The first three count against the plugin, the last is only its own affair.

export class VmDeadlineError extends Error {
  override readonly name = 'VmDeadlineError';
  readonly code = 'vm-deadline';

  constructor(message = 'plugin VM execution exceeded its deadline') {
    super(message);
  }
}

export class VmMemoryError extends Error {
  override readonly name = 'VmMemoryError';
  readonly code = 'vm-memory';

  constructor(message = 'plugin VM execution exceeded its memory limit') {
    super(message);
  }
}

export class VmStackError extends Error {
  override readonly name = 'VmStackError';
  readonly code = 'vm-stack';

  constructor(message = 'plugin VM execution overflowed its stack') {
    super(message);
  }
}

export class VmGuestError extends Error {
  override readonly name = 'VmGuestError';
  readonly code = 'vm-guest';
  /** Where in the plugin's script it happened. */
  readonly guestStack?: string;

  constructor(message: string, guestStack?: string) {
    super(message);
    if (guestStack !== undefined) this.guestStack = guestStack;
  }
}

export type VmLimitError = VmDeadlineError | VmMemoryError | VmStackError;

/** The plugin took more than it may have, which is worth a strike. */
export const isVmLimitError = (error: unknown): error is VmLimitError =>
  error instanceof VmDeadlineError || error instanceof VmMemoryError || error instanceof VmStackError;
