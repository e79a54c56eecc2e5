import { isObject } from '@corvelane/protocol/util/objects';
import { systemReason } from '@corvelane/protocol/util/system-reason';
import { reasonOf } from '@corvelane/storage';
import type { ModelRegistry } from '../registry.ts';
import { refusalSentence } from './classify-error.ts';

/** What the person and the run's record are told of a failed model call. */
export const failureSentence = (error: unknown, registry: Pick<ModelRegistry, 'withoutKeys'>): string =>
  withoutCredentials(registry.withoutKeys(refusalSentence(error) ?? inWords(error)));

/** Some failures of the library are nothing but the name of their class. */
const BARE_NAME = /^(?:AI_\w+)?$/;

function inWords(error: unknown): string {
  // That the library tried several times, in its own terms, says less than what stopped it.
  const last = isObject(error) && error['lastError'] instanceof Error ? error['lastError'] : error;
  const reason = systemReason(last);
  if (reason) return `The model could not be reached: ${reason}.`;
  const told = reasonOf(last);
  return BARE_NAME.test(told) ? 'The model refused the request without a reason.' : told;
}

const VENDOR_KEY = /\b(?:(?:sk|pk|rk|gsk|xai|key)[-_]|AIza)[\w-]{12,}/g;
const NAMED_KEY =
  /(\b(?:key|token|bearer|credential)s?(?: (?:is|provided|given|received))?[\s:="'`]+)(?=\S*\d)[\w.+/=-]{8,}/gi;

/** Some endpoints repeat the key that they refuse, also in part, or one that was replaced meanwhile. */
export const withoutCredentials = (sentence: string): string =>
  sentence.replace(VENDOR_KEY, '…').replace(NAMED_KEY, '$1…');
