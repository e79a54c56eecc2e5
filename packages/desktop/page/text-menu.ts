import type { EditCommand } from '../src/window/window.ts';
import type { PageMenu } from './menubar.ts';

const TEXT_FIELDS =
  'textarea, input:is(:not([type]), [type=text], [type=search], [type=url], [type=tel], [type=email])';
const SECRET_FIELDS = 'input:is([type=password], [type=number])';

/**
 * A menu for text, in place of the browser's own, which offers to inspect the page. Only where words are checked the
 * browser's stays, since nobody else knows how to spell them.
 */
export function offerTextMenu(menu: PageMenu, edit: (command: EditCommand) => void): void {
  addEventListener('contextmenu', (event) => {
    const [target] = event.composedPath();
    if (event.defaultPrevented || !(target instanceof Element)) return;
    if (target.closest('[spellcheck]')?.getAttribute('spellcheck') === 'true') return;
    event.preventDefault();
    const can = possibleEdits(target);
    if (!can) return;
    const item = (command: EditCommand, label: string) => ({ kind: 'item', target: command, label }) as const;
    menu.openAt(
      event,
      [
        item('cut', 'Cut'),
        item('copy', 'Copy'),
        item('paste', 'Paste'),
        { kind: 'line' },
        item('selectAll', 'Select All'),
      ],
      { cut: { enabled: can.cut }, copy: { enabled: can.copy }, paste: { enabled: can.paste } },
      // The next key may come before the shell has done it. Only the shell may paste.
      (command) => document.execCommand(command) || edit(command as EditCommand),
    );
  });
}

/** Undefined where there is no text to do anything with. */
function possibleEdits(target: Element): { cut: boolean; copy: boolean; paste: boolean } | undefined {
  const selection = getSelection();
  const field = target.closest<HTMLInputElement | HTMLTextAreaElement>(`${TEXT_FIELDS}, ${SECRET_FIELDS}`);
  if (field) {
    const copy = !field.matches(SECRET_FIELDS) && field.selectionStart !== field.selectionEnd;
    const writable = !field.readOnly && !field.disabled;
    return { cut: copy && writable, copy, paste: writable };
  }
  const writable = target instanceof HTMLElement && target.isContentEditable;
  const copy = selection !== null && !selection.isCollapsed && selection.containsNode(target, true);
  return writable || copy ? { cut: copy && writable, copy, paste: writable } : undefined;
}
