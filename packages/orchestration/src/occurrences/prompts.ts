// What an agent is told when a step becomes its.
import type { Task } from '@corvelane/protocol';

/** What an earlier step came to. */
export interface StepResult {
  readonly title: string;
  readonly text: string;
}

const listed = (results: readonly StepResult[]): string =>
  results.map(({ title, text }) => `## ${title}\n${text}`).join('\n\n');

export function stepPrompt(task: Pick<Task, 'prompt'>, subtask: Task, results: readonly StepResult[]): string {
  const own = `${task.prompt}\n\n---\nYour step: ${subtask.name}\n${subtask.prompt}\n`;
  return results.length > 0 ? `${own}\n---\nResults of the previous steps:\n${listed(results)}` : own;
}

export const finalStepPrompt = ({ prompt }: Pick<Task, 'prompt'>, results: readonly StepResult[]): string =>
  `${prompt}\n\n---\nResults of the subtasks:\n${listed(results)}\n\n---\n` +
  'The subtasks are complete. Produce the final result for the task.';

/** For an agent that begins afresh and knows nothing of the results that the person has judged. */
export const judgedBefore = (notes: readonly string[]): string =>
  notes.length > 0 ? `\n\n---\nOf an earlier result of this the person said:\n${notes.join('\n\n')}` : '';
