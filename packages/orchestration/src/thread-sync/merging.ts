// One conversation that was written to in two places becomes one again, and nothing of either is lost.
import { isDeepStrictEqual } from 'node:util';
import { isObject, textField, type ThreadMessage } from '@corvelane/protocol';

/**
 * The cloud's order stands. A message that it lacks goes right behind the one that stands before it here: a digest at
 * the end would seem to sum up what it never saw. Answers `cloud` itself when it holds everything.
 */
export function mergeTranscripts(cloud: readonly ThreadMessage[], here: readonly ThreadMessage[]): ThreadMessage[] {
  const merged = [...cloud];
  const places = new Map(merged.map(({ id }, at) => [id, at]));
  const behind = new Map<number, ThreadMessage[]>();
  let changed = false;
  let last = -1;
  for (const message of here) {
    const at = places.get(message.id);
    if (at === undefined) {
      behind.set(last, [...(behind.get(last) ?? []), message]);
      continue;
    }
    const both = mergeMessage(merged[at]!, message);
    changed ||= both !== merged[at];
    merged[at] = both;
    last = at;
  }
  if (behind.size === 0) return changed ? merged : (cloud as ThreadMessage[]);
  return [...(behind.get(-1) ?? []), ...merged.flatMap((message, at) => [message, ...(behind.get(at) ?? [])])];
}

/** How far a tool call has come. What is further on stands; of two that came as far it is the cloud's. */
const PROGRESS = ['input-streaming', 'input-available', 'approval-requested', 'approval-responded'];
const progressOf = (part: unknown): number => {
  const at = PROGRESS.indexOf(textField(part, 'state') ?? '');
  return at < 0 ? PROGRESS.length : at;
};

const callOf = (part: unknown): string | undefined => textField(part, 'toolCallId');
const isStep = (part: unknown): boolean => textField(part, 'type') === 'step-start';

function mergeMessage(cloud: ThreadMessage, here: ThreadMessage): ThreadMessage {
  if (isDeepStrictEqual(cloud, here)) return cloud;
  const left = [...here.parts];
  const parts = cloud.parts.map((part) => {
    const at = left.findIndex((other) => isSamePart(part, other));
    if (at < 0) return part;
    const [other] = left.splice(at, 1);
    return furtherOf(part, other);
  });
  if (!left.every(isStep)) parts.push(...left);
  const metadata = { ...here.metadata, ...cloud.metadata };
  const merged = { ...cloud, parts, ...(Object.keys(metadata).length > 0 && { metadata }) };
  return isDeepStrictEqual(merged, cloud) ? cloud : merged;
}

function isSamePart(a: unknown, b: unknown): boolean {
  const call = callOf(a);
  if (call !== undefined) return call === callOf(b);
  if (textField(a, 'type') !== textField(b, 'type')) return false;
  const [one, other] = [textField(a, 'text'), textField(b, 'text')];
  // A reply may have been stored before it was whole.
  if (one && other) return one.startsWith(other) || other.startsWith(one);
  return isDeepStrictEqual(a, b);
}

function furtherOf(cloud: unknown, here: unknown): unknown {
  if (callOf(cloud) !== undefined) return progressOf(here) > progressOf(cloud) ? here : cloud;
  return isObject(here) && (textField(here, 'text') ?? '').length > (textField(cloud, 'text') ?? '').length
    ? here
    : cloud;
}
