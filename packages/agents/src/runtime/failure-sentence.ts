import { refusalSentence } from '../models/classify-error.ts';

/** What the person and the run's record are told of a failed model call. */
export const failureSentence = (error: unknown): string =>
  withoutCredentials(refusalSentence(error) ?? (error instanceof Error ? error.message : String(error)));

const VENDOR_KEY = /\b(?:(?:sk|pk|rk|gsk|xai|key)[-_]|AIza)[\w-]{12,}/g;
const NAMED_KEY =
  /(\b(?:key|token|bearer|credential)s?(?: (?:is|provided|given|received))?[\s:="'`]+)(?=\S*\d)[\w.+/=-]{8,}/gi;

/** Some endpoints repeat the key that they refuse. */
export const withoutCredentials = (sentence: string): string =>
  sentence.replace(VENDOR_KEY, '…').replace(NAMED_KEY, '$1…');
