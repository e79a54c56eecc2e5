/*
 * Applies one change a person makes to a checklist, in memory and in place. Saving is left to the
 * caller. Whatever can fail throws before anything is changed, so a refused change leaves the list
 * as it was.
 */
import {
  type Checklist,
  type ChecklistItem,
  findItem,
  itemNotFound,
  oneLine,
} from '@corvelane/agents/tools/projects/checklist';
import type { DoneItemOp } from '@corvelane/protocol';

/** Changes the list as the person wishes, or fails with the sentence that says why it cannot be. */
export function editChecklist(checklist: Checklist, op: DoneItemOp): void {
  if (op.kind === 'add') {
    checklist.items.push({ text: freeText(checklist, op.text), status: 'open', trailing: [] });
    return;
  }
  const item = findItem(checklist, op.text);
  if (!item) throw new Error(itemNotFound(op.text, checklist));
  switch (op.kind) {
    case 'remove':
      checklist.items.splice(checklist.items.indexOf(item), 1);
      break;
    case 'edit':
      // The item passes itself along, so it may keep a text that finds it: `Trees` can become
      // `trees`, unless another item is found first.
      item.text = freeText(checklist, op.newText, item);
      break;
    case 'tick': {
      const text = oneLine(op.evidence ?? '');
      // Evidence that is blank becomes undefined, which also clears what an earlier tick had left
      // there.
      Object.assign(item, { status: 'done', by: 'person', evidence: text ? { text, paths: [] } : undefined });
      break;
    }
    case 'untick':
      Object.assign(item, { status: 'open', by: undefined, evidence: undefined });
      break;
  }
}

/** Items are told apart by their text. */
function freeText(checklist: Checklist, wished: string, itself?: ChecklistItem): string {
  const text = oneLine(wished);
  if (!text) throw new Error('An item needs a text.');
  const other = findItem(checklist, text);
  if (other && other !== itself) throw new Error(`"${text}" is already listed.`);
  return text;
}
