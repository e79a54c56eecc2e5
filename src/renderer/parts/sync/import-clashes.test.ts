import { expect, test } from 'vitest';
import { choiceLabels, importClashes, nothingToReview } from './import-clashes.ts';

const counts = { pages: 0, memories: 0, canvases: 0, files: 0, alsoHeld: [] };
const folder = { path: 'user:Skills/draw', folder: true };

test.each([
  [{}, true],
  [{ pages: 3, memories: 3, alsoHeld: [folder] }, true],
  [{ pages: 3, memories: 2 }, false],
  [{ canvases: 1 }, false],
  [{ alsoHeld: [{ path: 'user:Agents/Scout.md', folder: false }] }, false],
])('%j leaves nothing to review: %s', (some, expected) => {
  expect(nothingToReview({ ...counts, ...some } as never)).toBe(expected);
});

test('a skill is one clash, and other folders are none', () => {
  const clashes = importClashes({
    alsoHeld: [
      { path: 'user:Agents', folder: true },
      { path: 'user:Agents/Scout.md', folder: false, suggestion: 'Scout 2.md' },
      { path: 'user:Integrations/Mail.md', folder: false },
      { path: 'user:Skills/draw', folder: true, suggestion: 'draw 2' },
      { path: 'user:Skills/draw/SKILL.md', folder: false },
      { path: 'user:Notes/Plan.pdf', folder: false, suggestion: 'Plan 2.pdf' },
    ],
  });
  expect(clashes.map(({ label, what, keepBothAs }) => [label, what, keepBothAs])).toEqual([
    ['Scout', 'an agent', 'Scout 2'],
    ['Mail', 'a connector', null],
    ['draw', 'a skill', 'draw-2'],
    ['Plan.pdf', 'a file', 'Plan 2.pdf'],
  ]);
  expect(clashes.map((clash) => choiceLabels(clash)[0]!.label)).toEqual([
    'Keep both, as Scout 2',
    'Keep both',
    'Keep both, as draw-2',
    'Keep both, as Plan 2.pdf',
  ]);
});
