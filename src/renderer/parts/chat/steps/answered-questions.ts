import { textField } from '@corvelane/protocol';
import { parsedJson } from './parsed-json.ts';
import type { LedgerStep } from './step-blocks.ts';

export interface AnsweredQuestion {
  readonly question: string;
  readonly answer: string;
}

/** What the agent asked the person in these steps, and was told. */
export const answeredQuestions = (steps: readonly LedgerStep[]): readonly AnsweredQuestion[] =>
  steps.flatMap((step) => {
    if (step.kind !== 'tool' || step.tool.name !== 'ask_user' || step.tool.state !== 'done') return [];
    const question = textField(parsedJson(step.tool.input), 'question');
    const answer = step.tool.output.trim();
    return question && answer ? [{ question, answer }] : [];
  });
