import { textField } from '@corvelane/protocol';
import { parsedJson } from './parsed-json.ts';
import type { LedgerStep } from './step-blocks.ts';

/** What the agent asked in a step, once the person has answered. It then stands in the conversation itself. */
export function answeredQuestion(step: LedgerStep): { question: string; answer: string } | null {
  if (step.kind !== 'tool' || step.tool.name !== 'ask_user' || step.tool.state !== 'done') return null;
  const question = textField(parsedJson(step.tool.input), 'question');
  const answer = step.tool.output.trim();
  return question && answer ? { question, answer } : null;
}
