import { expect, test } from 'vitest';
import { deletionQuestion } from './deletion-question.ts';

const agent = { what: 'Quill', consequences: 'Its conversations stay in the history.', restoring: '' };

test.each([
  [
    { what: 'the page “Plan”' },
    'trash',
    'Move the page “Plan” to the trash?',
    'You can restore it from the trash.',
    'Move to trash',
  ],
  [
    { what: 'the page “Plan”' },
    'permanent',
    'Delete the page “Plan” for good?',
    'This cannot be undone.',
    'Delete for good',
  ],
  [agent, 'trash', 'Move Quill to the trash?', 'Its conversations stay in the history.', 'Move to trash'],
  [
    agent,
    'permanent',
    'Delete Quill for good?',
    'Its conversations stay in the history. This cannot be undone.',
    'Delete for good',
  ],
] as const)('deleting %j with the setting "%s"', (deletion, behaviour, title, body, confirmLabel) => {
  expect(deletionQuestion(deletion, behaviour)).toEqual({ title, body, confirmLabel });
});
