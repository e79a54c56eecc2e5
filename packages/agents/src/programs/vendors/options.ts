/*
 * Turns an allow or refuse answer into the id of an option that the agent itself offered.
 * Preferred ids are tried before kinds, and when neither finds an option the caller gets an error
 * rather than a made-up id.
 */
import type { PermissionOption } from '@agentclientprotocol/sdk';
import type { PermissionAnswer } from './vendor.ts';

const KINDS: Readonly<Record<PermissionAnswer, readonly PermissionOption['kind'][]>> = {
  allow: ['allow_once', 'allow_always'],
  refuse: ['reject_once', 'reject_always'],
};

export class PermissionOptionError extends Error {
  override readonly name = 'PermissionOptionError';
  readonly code: 'no_allow_option' | 'no_refusal_option';
  constructor(answer: PermissionAnswer) {
    const what = answer === 'allow' ? 'allow' : 'refusal';
    super(`the agent offered no ${what} option`);
    // An answer of refuse reads refusal here, which gives no_refusal_option.
    this.code = `no_${what}_option`;
  }
}

/** The option by one of the ids that the vendor is known to use, or else by its kind, the narrowest first. */
export function pickOption(
  answer: PermissionAnswer,
  options: readonly PermissionOption[],
  preferredIds: readonly string[],
): string {
  // Searching once per preferred id keeps the order of that list, not the order of the offers.
  const byId = preferredIds.map((id) => options.find(({ optionId }) => optionId === id));
  const byKind = KINDS[answer].map((wanted) => options.find(({ kind }) => kind === wanted));
  const option = [...byId, ...byKind].find((found) => found !== undefined);
  if (!option) throw new PermissionOptionError(answer);
  return option.optionId;
}
