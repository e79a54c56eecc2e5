// Ends a board that may no longer act. There is no way back.

let stopped = false;
export const hasStopped = () => stopped;

const BLOCKED_EVENTS = ['click', 'dblclick', 'beforeinput', 'input', 'change', 'submit', 'paste', 'dragstart', 'drop'];

export function stop() {
  stopped = true;
  for (const control of document.querySelectorAll('input, select, textarea, button')) control.setAttribute('inert', '');
  // Keys keep their own effect, so that Tab, scrolling and copying work. What they would change comes as another event.
  document.addEventListener('keydown', (event) => event.stopImmediatePropagation(), true);
  for (const type of BLOCKED_EVENTS) {
    document.addEventListener(
      type,
      (event) => {
        event.stopImmediatePropagation();
        event.preventDefault();
      },
      true,
    );
  }
}
