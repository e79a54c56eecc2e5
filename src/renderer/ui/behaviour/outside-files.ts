/** Whether a drag brings files from outside the application. */
export const bringsFiles = ({ dataTransfer }: DragEvent): boolean => dataTransfer?.types.includes('Files') ?? false;

/** Takes what was chosen, so that the same file can be chosen again. */
export function takeChosen(chooser: HTMLInputElement): File[] {
  const files = [...(chooser.files ?? [])];
  chooser.value = '';
  return files;
}

/** Whether a drag leaves the element itself, not only for something inside it. */
export const leavesElement = ({ currentTarget, relatedTarget }: DragEvent): boolean =>
  !(currentTarget as Element).contains(relatedTarget as Node | null);

export function acceptDrop(event: DragEvent, effect: 'copy' | 'move'): void {
  event.preventDefault();
  if (event.dataTransfer) event.dataTransfer.dropEffect = effect;
}
