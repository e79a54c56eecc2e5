type DesktopErrorCode = 'no-browser' | 'no-display' | 'browser-failed';

/** Its message is one sentence that can be shown as it is. */
export class DesktopError extends Error {
  readonly code: DesktopErrorCode;

  constructor(code: DesktopErrorCode, message: string) {
    super(message);
    this.name = 'DesktopError';
    this.code = code;
  }
}
