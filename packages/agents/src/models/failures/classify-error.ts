// Says why a model call failed, in a word that leads to a remedy. It reads the structure of errors: their classes,
// status codes and vendors' bodies. Of their words it knows only how vendors report an overlong input.
import { APICallError, LoadAPIKeyError, NoSuchModelError } from '@ai-sdk/provider';
import { errorCode, isObject, openRecord, textField, z, type RunErrorKind } from '@corvelane/protocol';
import { GATEWAY_PROVIDER_ID } from '@corvelane/protocol/model/agents/models';
import { parseJson } from '@corvelane/storage';
import type { RetryError, StreamProviderError } from 'ai';
import { ProviderKeyMissingError } from './model-errors.ts';

/**
 * Only the message is required. An object without a text there is not taken for a vendor's error,
 * and the search goes on to the next place.
 */
const VendorError = openRecord({
  message: z.string(),
  type: z.string().nullish(),
  code: z.union([z.string(), z.number()]).nullish(),
  status: z.string().nullish(),
  details: z.unknown().optional(),
});
type VendorError = z.infer<typeof VendorError>;

const GatewayRefusal = openRecord({ code: z.string(), message: z.string() });
const SpendCapDetails = openRecord({ error_code: z.literal('enforced_spend_limit_reached') });
const GoogleErrorInfos = z.array(openRecord({ reason: z.string().optional() }));

const BUDGET_CODES = new Set(['insufficient_quota', 'billing_hard_limit_reached']);
const CONTEXT_CODES = new Set(['context_length_exceeded', 'exceed_context_size_error']);
/**
 * Anchored at the start, so that a message which merely quotes such a sentence further on does not
 * match.
 */
const CONTEXT_OVERFLOW_PHRASES = [
  /^prompt is too long: \d+ tokens > \d+ maximum$/,
  /^The input token count \(\d+\) exceeds the maximum number of tokens allowed \(\d+\)/,
  /^Prompt contains \d+ tokens(?: and \d+ draft tokens)?, too large for model with \d+ maximum context length/,
  /^This model's maximum context length is \d+ tokens\./,
];
const ABORTS = new Set(['AbortError', 'TimeoutError', 'ResponseAborted']);
const TIMEOUT_CODES = new Set([
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
]);
const TRANSPORT_CODES = new Set([
  'ECONNREFUSED',
  'ECONNRESET',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EPIPE',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_SOCKET',
  'UND_ERR_CLOSED',
]);

/**
 * The order matters: a missing key or model first, then what the provider answered, then aborts,
 * and network codes last. A call without an answer whose cause has UND_ERR_HEADERS_TIMEOUT is
 * therefore a timeout, as timeout codes are looked up before "unanswered" makes it transport.
 */
export function classifyLoopError(error: unknown, profileId?: string): RunErrorKind {
  const chain = chainOf(error);
  if (chain.some((link) => link instanceof ProviderKeyMissingError || LoadAPIKeyError.isInstance(link))) {
    return 'auth_missing';
  }
  if (chain.some((link) => NoSuchModelError.isInstance(link))) return 'model_unavailable';
  const failure = failureOf(chain);
  // The gateway's reading comes first, so its 403 means model_unavailable instead of auth_expired.
  // For other statuses it gives nothing, and the vendor rules apply: its 429 is still
  // rate_limited.
  const told = failure && ((profileId === GATEWAY_PROVIDER_ID && gatewayKind(failure)) || vendorKind(failure));
  if (told) return told;
  if (chain.some((link) => ABORTS.has(textField(link, 'name') ?? ''))) return 'timeout';
  const codes = chain.map((link) => errorCode(link) ?? '');
  if (codes.some((code) => TIMEOUT_CODES.has(code))) return 'timeout';
  return failure?.unanswered || codes.some((code) => TRANSPORT_CODES.has(code)) ? 'transport' : 'unknown';
}

/** The gateway's own sentence about why it refused, for the person to read. */
export function refusalSentence(error: unknown): string | undefined {
  // Undefined when no call error is in the chain, or when its body is absent, is not JSON or lacks
  // a code or message at the top.
  const call = chainOf(error).find((link) => APICallError.isInstance(link));
  return GatewayRefusal.safeParse(jsonOf(call?.responseBody)).data?.message;
}

const MOST_CAUSES = 5;

/** The error and what it came from. The library is not loaded for this, so its errors are known by their names. */
function chainOf(error: unknown): unknown[] {
  const chain = [error];
  // Lets the chain grow to six links: the error itself and five below it.
  while (chain.length <= MOST_CAUSES) {
    const last = chain.at(-1);
    // After retries only the last attempt is followed; the errors of earlier ones have no say.
    const next = isRetryError(last) ? last.lastError : isObject(last) ? last.cause : undefined;
    // A link seen before ends the walk, so a cycle of a and b gives just those two.
    if (next === undefined || next === null || chain.includes(next)) break;
    chain.push(next);
  }
  return chain;
}

const isRetryError = (error: unknown): error is RetryError => textField(error, 'name') === 'AI_RetryError';
const isStreamError = (error: unknown): error is StreamProviderError =>
  textField(error, 'name') === 'AI_StreamProviderError';

interface Failure {
  status?: number | undefined;
  vendor?: VendorError | undefined;
  /** No answer came at all. */
  unanswered: boolean;
}

/** The first link that tells of a model call decides. */
function failureOf(chain: readonly unknown[]): Failure | undefined {
  for (const link of chain) {
    if (APICallError.isInstance(link)) {
      const { statusCode: status, responseBody, data } = link;
      // The raw body is preferred; the parsed data serves when the body is absent or not JSON.
      return { status, vendor: vendorErrorOf(jsonOf(responseBody) ?? data), unanswered: status === undefined };
    }
    if (isStreamError(link)) {
      const { statusCode: status, message, data } = link;
      const told = vendorErrorOf(data);
      // The error's own type and code win over those in its data, which fill the gaps. With a code
      // only in the data, such as context_length_exceeded, that one is used.
      const [type, code] = [link.type ?? told?.type, link.code ?? told?.code];
      // A stream that broke off had begun to answer, so a missing status does not make it a
      // transport failure.
      return { status, vendor: { ...told, message, type, code }, unanswered: false };
    }
  }
  return undefined;
}

/** Vendors put their error below "response" and "error", below "error", or at the top. */
function vendorErrorOf(body: unknown): VendorError | undefined {
  // Candidates run from the deepest to the body itself, and the first that parses wins. A place
  // that does not exist yields false or undefined, which fails to parse and is passed over.
  const nested = isObject(body) ? [isObject(body.response) && body.response.error, body.error] : [];
  return [...nested, body].map((found) => VendorError.safeParse(found).data).find((found) => found !== undefined);
}

const gatewayKind = ({ status }: Failure): RunErrorKind | undefined =>
  status === 403 ? 'model_unavailable' : undefined;

/**
 * Specific codes must come before statuses, which vendors share between causes: a 429 with
 * insufficient_quota is budget_exceeded, not rate_limited, and a 402 with the spend-limit detail
 * is provider_spend_cap, not budget_exceeded.
 */
function vendorKind(failure: Failure): RunErrorKind | undefined {
  // A missing status becomes 0, which matches none of the comparisons below.
  const { vendor, status = 0 } = failure;
  if (SpendCapDetails.safeParse(vendor?.details).success) return 'provider_spend_cap';
  if (saysOneOf(BUDGET_CODES, vendor)) return 'budget_exceeded';
  if (overflowsContext(failure)) return 'context_exceeded';
  if (vendor?.code === 'model_not_found') return 'model_unavailable';
  // Details that are not such a list count as an empty one, since their form differs between
  // vendors.
  const infos = GoogleErrorInfos.safeParse(vendor?.details).data ?? [];
  if (infos.some(({ reason }) => reason === 'API_KEY_INVALID')) return 'auth_expired';
  if (status === 401 || status === 403) return 'auth_expired';
  if (status === 402) return 'budget_exceeded';
  if (status === 404) return 'model_unavailable';
  if (status === 429 || status === 529) return 'rate_limited';
  return status >= 500 ? 'transport' : undefined;
}

function overflowsContext({ vendor, status }: Failure): boolean {
  if (!vendor) return false;
  if (saysOneOf(CONTEXT_CODES, vendor)) return true;
  // Wording counts only with a 400; codes, checked above, count with any status.
  return status === 400 && CONTEXT_OVERFLOW_PHRASES.some((phrase) => phrase.test(vendor.message));
}

/**
 * Vendors differ in which of the two fields holds the word, so both are looked up.
 */
const saysOneOf = (codes: ReadonlySet<unknown>, vendor: VendorError | undefined): boolean =>
  codes.has(vendor?.code) || codes.has(vendor?.type);

/**
 * Absent text and invalid JSON both give undefined, so callers can fall back without catching
 * anything.
 */
function jsonOf(text: string | undefined): unknown {
  const parsed = text === undefined ? undefined : parseJson(text);
  return parsed?.ok ? parsed.value : undefined;
}
