/*
 * Applies one edit at a time to a parsed checklist and compares the rendered text, or the message
 * of the refusal, with what the table expects.
 */
import { parseChecklist, renderChecklist } from '@corvelane/agents/tools/projects/checklist';
import type { DoneItemOp } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { editChecklist } from './checklist-edits.ts';

const LIST = 'Intro\n\n- [ ] Trees\n- [x] Fruit\n      Shown by the review: See. ([[a]])\n';

// Items are found whatever their case and outer spaces, so " trees" means "Trees". An item may be
// renamed to its own text in capitals, but not to another's. Blank evidence counts as none.
test.each<[DoneItemOp, string]>([
  [{ kind: 'add', text: ' A\nfence ' }, `${LIST}- [ ] A fence\n`],
  [{ kind: 'remove', text: ' trees' }, LIST.replace('- [ ] Trees\n', '')],
  [{ kind: 'edit', text: 'Trees', newText: ' TREES ' }, LIST.replace('Trees', 'TREES')],
  [{ kind: 'tick', text: 'TREES' }, LIST.replace('- [ ] Trees', '- [x] Trees\n      Marked done by you.')],
  [{ kind: 'tick', text: 'Fruit', evidence: ' ' }, LIST.replace(/Shown.*/, 'Marked done by you.')],
  [{ kind: 'untick', text: 'Fruit' }, 'Intro\n\n- [ ] Trees\n- [ ] Fruit\n'],
  [{ kind: 'add', text: 'fruit' }, '"fruit" is already listed.'],
  [{ kind: 'edit', text: 'Trees', newText: 'Fruit' }, '"Fruit" is already listed.'],
  [{ kind: 'add', text: '  ' }, 'An item needs a text.'],
  [{ kind: 'tick', text: 'Nuts' }, 'No item reads "Nuts". The items are: "Trees", "Fruit".'],
])('the person edits the list: %j', (op, expected) => {
  // Parsed anew for each case, because editChecklist changes the list in place.
  const list = parseChecklist(LIST);
  const edit = (): string => {
    editChecklist(list, op);
    return renderChecklist(list);
  };
  // Only a rendered list contains "- [", so that tells the two kinds of expectation apart.
  if (expected.includes('- [')) expect(edit()).toBe(expected);
  else expect(edit).toThrow(expected);
});
