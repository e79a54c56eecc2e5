/**
 * What a page sends at "pagehide" does not leave a window any more that somebody closes. So whoever saves then is told as
 * soon as the closing begins.
 */
export function saveBeforeClosing(window: EventTarget): void {
  window.addEventListener('beforeunload', () => window.dispatchEvent(new Event('pagehide')));
}
