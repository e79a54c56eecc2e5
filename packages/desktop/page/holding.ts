const BEGINNINGS = ['pointerdown', 'keydown'];
const REST = 'pointerup mousedown mouseup click dblclick auxclick contextmenu keypress keyup beforeinput paste drop';

/**
 * While a question in a box of its own waits for its answer, nothing can be done in the window that asks. Whoever tries
 * is shown the question, which `raise` brings forward.
 */
export function holdWhileAsking(raise: () => void): (asking: boolean) => void {
  let held = false;
  for (const type of [...BEGINNINGS, ...REST.split(' ')]) {
    addEventListener(
      type,
      (event) => {
        if (!held || !event.isTrusted) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        if (BEGINNINGS.includes(type)) raise();
      },
      true,
    );
  }
  return (asking) => (held = asking);
}
