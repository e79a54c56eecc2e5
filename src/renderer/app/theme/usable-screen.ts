const CONTROLS = 'main :is(a[href], button, input, textarea, [tabindex], [contenteditable=true])';

/** Resolves when the first screen is in the page. */
export async function screenThere(left: AbortSignal): Promise<void> {
  while (!left.aborted && !document.querySelector(CONTROLS)) await new Promise(requestAnimationFrame);
}

/** Whether this sheet alone keeps the person from everything on the screen, and so also from choosing another one. */
export function hidesScreen(sheet: HTMLStyleElement): boolean {
  const { disabled } = sheet;
  sheet.disabled = false;
  const isHidden = !hasControl();
  sheet.disabled = true;
  const isThereWithout = hasControl();
  sheet.disabled = disabled;
  return isHidden && isThereWithout;
}

const hasControl = (): boolean => Array.from(document.querySelectorAll<HTMLElement>(CONTROLS)).some(isInReach);

function isInReach(control: HTMLElement): boolean {
  if (!control.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false;
  const { left, top, width, height } = control.getBoundingClientRect();
  if (width === 0 || height === 0) return false;
  const there = document.elementFromPoint(left + width / 2, top + height / 2);
  return there !== null && control.contains(there);
}
