/*
 * Builds the text around the person's message: the open path goes in front, while invoked skills,
 * the previous run and the time follow, with empty pieces dropped so that no blank paragraphs are
 * left.
 */
import type { TurnSetup } from '../prepare/turn-setup.ts';
import type { AgentTurnParams } from './turn-params.ts';
import type { TurnParts } from './turn-parts.ts';
import type { TurnFraming } from './turn-state.ts';

export function turnFraming(
  { invocationLine, timeSentence }: Pick<TurnParts, 'invocationLine' | 'timeSentence'>,
  { openPath, invokedSkillKeys = [] }: AgentTurnParams,
  { skills, previousRun }: Pick<TurnSetup, 'skills' | 'previousRun'>,
): TurnFraming {
  const invoked = invocationLine(skills.filter(({ key }) => invokedSkillKeys.includes(key)));
  return {
    open: openPath === undefined ? '' : `The user has "${openPath}" open on screen.\n\n`,
    closing: [invoked, previousRun, timeSentence()].filter(Boolean).join('\n\n'),
  };
}
