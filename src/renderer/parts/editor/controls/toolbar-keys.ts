import { placeAfter } from '../../../ui/behaviour/roving.ts';

/** Lets the arrow keys go through the buttons of a toolbar. */
export function moveInToolbar(toolbar: HTMLElement, event: KeyboardEvent): void {
  const buttons = [...toolbar.querySelectorAll<HTMLElement>('button:enabled')];
  const place = placeAfter(event.key, buttons.indexOf(document.activeElement as HTMLElement), buttons.length);
  if (place === undefined) return;
  event.preventDefault();
  buttons[place]!.focus();
}
