import { isObject } from './objects.ts';

const long = new WeakSet<object>();

/** Marks an answer that others would have to wait for while it is written. It is this one's own: nothing changes it now. */
export function longAnswer<Answer extends object>(answer: Answer): Answer {
  long.add(answer);
  return answer;
}

export const isLongAnswer = (message: unknown): boolean =>
  isObject(message) && isObject(message.result) && long.has(message.result);
