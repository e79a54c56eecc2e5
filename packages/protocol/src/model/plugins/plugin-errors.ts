// What a plugin may learn of a failure. Every other one reaches it only as "plugin-error".

export const MARSHAL_ERROR_CODES = [
  'marshal-depth',
  'marshal-size',
  'marshal-cycle',
  'marshal-type',
  'marshal-key',
] as const;
export type MarshalErrorCode = (typeof MARSHAL_ERROR_CODES)[number];

export const PLUGIN_API_ERROR_CODES = [
  'permission-denied',
  'not-found',
  'already-exists',
  'storage-cap',
  'network-denied',
  'network-error',
  'budget-exceeded',
  'ai-invalid-output',
  'plugin-error',
  ...MARSHAL_ERROR_CODES,
] as const;
export type PluginApiErrorCode = (typeof PLUGIN_API_ERROR_CODES)[number];

export const isPluginApiErrorCode = (value: unknown): value is PluginApiErrorCode =>
  PLUGIN_API_ERROR_CODES.some((code) => code === value);

/** A failure that a plugin sees as it is: its code and its message. */
export class CvlError extends Error {
  override readonly name: string = 'CvlError';
  readonly code: PluginApiErrorCode;

  constructor(message: string, code: PluginApiErrorCode) {
    super(message);
    this.code = code;
  }
}

export class PluginFetchDeniedError extends CvlError {
  override readonly name = 'PluginFetchDeniedError';
  /** The host that may not be reached. */
  readonly domain: string;

  constructor(message: string, domain: string) {
    super(message, 'network-denied');
    this.domain = domain;
  }
}

type PluginStopCode = 'plugin-suspended' | 'plugin-disabled' | 'plugin-engine-unusable';

/** Why a plugin no longer runs. For the application alone: the plugin itself is past hearing it. */
export class PluginStoppedError extends Error {
  override readonly name = 'PluginStoppedError';
  readonly code: PluginStopCode;

  constructor(message: string, code: PluginStopCode) {
    super(message);
    this.code = code;
  }
}

export const permissionDenied = (detail: string): CvlError =>
  new CvlError(`permission denied: ${detail}`, 'permission-denied');
export const notFound = (detail: string): CvlError => new CvlError(detail, 'not-found');
export const alreadyExists = (detail: string): CvlError => new CvlError(detail, 'already-exists');
export const networkError = (detail: string): CvlError => new CvlError(detail, 'network-error');

export const errorMessage = (error: unknown): string => (error instanceof Error ? error.message : String(error));
