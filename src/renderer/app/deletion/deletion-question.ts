import type { FileSettings } from '@corvelane/protocol';
import type { ConfirmOptions } from '../../ui/overlays/confirm.ts';

export interface Deletion {
  /** As the title names it: "the page “Plan”". */
  what: string;
  /** What else follows from it, wherever the thing itself goes. */
  consequences?: string;
  /** How it comes back from the trash. */
  restoring?: string;
}

/** What a button that deletes says. */
export const deletionLabel = (behaviour: FileSettings['deleteBehaviour']): string =>
  behaviour === 'permanent' ? 'Delete for good' : 'Move to trash';

/** The question before every deletion. It speaks of the trash only where deleted things go there. */
export function deletionQuestion(
  { what, consequences = '', restoring = 'You can restore it from the trash.' }: Deletion,
  behaviour: FileSettings['deleteBehaviour'],
): ConfirmOptions {
  const isFinal = behaviour === 'permanent';
  return {
    title: isFinal ? `Delete ${what} for good?` : `Move ${what} to the trash?`,
    body: [consequences, isFinal ? 'This cannot be undone.' : restoring].filter(Boolean).join(' '),
    confirmLabel: deletionLabel(behaviour),
  };
}
