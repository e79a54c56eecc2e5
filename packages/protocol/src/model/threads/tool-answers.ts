// What became of a tool call. A tool that cannot do its work says so in a sentence, as an answer like any other, so that
// the model reads on and adapts. A person who looks through the steps should see which of them came to nothing.
import { isObject, textField } from '../../util/objects.ts';

/** One of these ends the first sentence of every tool that changes something. */
export const TOOK_EFFECT = 'It took effect at once.';
export const AWAITS_REVIEW = 'Nothing has changed yet: the person approves or rejects it on a card they already see.';

const changed = (answer: string): boolean => answer.includes(TOOK_EFFECT) || answer.includes(AWAITS_REVIEW);
/** Nobody but these refusals fills a single line so. */
const wasLetIn = (answer: string): boolean => !/^((Access denied|Refused): .*|.*\. Use its own path: .*)$/.test(answer);
const startsWith = (opening: string) => (answer: string) => answer.startsWith(opening);
/** Where the work was done, a record says so. */
const never = (): boolean => false;

/** Whether a tool did what it was called for, by what it says in words. One that is not listed always did. */
const DID_ITS_WORK: Readonly<Record<string, (answer: string) => boolean>> = {
  write_file: changed,
  edit_file: changed,
  copy_lines: changed,
  delete_file: changed,
  move: changed,
  create_folder: changed,
  edit_canvas: changed,
  write_memory: changed,
  edit_memory: changed,
  forget_memory: changed,
  read_file: wasLetIn,
  read_canvas: wasLetIn,
  read_history: wasLetIn,
  read_url: startsWith('Fetched '),
  follow_up: startsWith('You will be woken '),
  create_task: never,
  offer_agent: never,
  offer_skill: never,
  invalid_call: never,
};

/** Why a call that was answered came to nothing, in the tool's own words; null when it did its work. */
export function unmetCall(tool: string, answer: unknown): string | null {
  if (isObject(answer))
    return failureIn(answer) ?? (tool === 'edit_canvas' ? unmetCall(tool, answer['message']) : null);
  if (typeof answer !== 'string' || !Object.hasOwn(DID_ITS_WORK, tool)) return null;
  return DID_ITS_WORK[tool]!(answer) ? null : answer;
}

/** A connector's tool marks a failure, and a command ends with a code other than 0. */
function failureIn({ isError, content, exitCode, stderr, stdout }: Record<string, unknown>): string | null {
  if (isError === true) {
    const texts = Array.isArray(content) ? content.flatMap((part) => textField(part, 'text') ?? []) : [];
    return texts.join('\n') || 'The tool failed without a word.';
  }
  if (typeof exitCode !== 'number' || exitCode === 0) return null;
  const said = [stderr, stdout].find((text) => typeof text === 'string' && text.trim() !== '');
  return typeof said === 'string' ? said.trim() : `The command ended with code ${exitCode}.`;
}
