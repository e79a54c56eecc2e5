// What plugin code passes to its host. The prelude converts its arguments; code that goes past it meets these tests.
import { CvlError } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { Json } from '../marshal.ts';

export const wrongType = (message: string): CvlError => new CvlError(message, 'marshal-type');

export function text(value: Json | undefined, name: string): string {
  if (typeof value !== 'string') throw wrongType(`${name} must be a string`);
  return value;
}

export function textOrNull(value: Json | undefined): string | null {
  if (value === undefined || value === null) return null;
  if (typeof value !== 'string') throw wrongType('expected a string or null');
  return value;
}

type JsonRecord = Record<string, Json | undefined>;

export const isRecord = (value: Json | undefined): value is { [key: string]: Json } =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export function record(value: Json | undefined, name: string): JsonRecord {
  if (!isRecord(value)) throw wrongType(`${name} must be an object`);
  return value;
}
