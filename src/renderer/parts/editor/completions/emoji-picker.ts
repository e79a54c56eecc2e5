import type { Teardown } from '../options.ts';

interface EmojiPickerOptions {
  /** Where its top left corner goes in the window, as far as there is room. */
  readonly x: number;
  readonly y: number;
  readonly onPick: (emoji: string) => void;
  /** Runs however the picker closes, and before `onPick`. */
  readonly onClose?: () => void;
}

const WIDTH = 352;
const HEIGHT = 435;
const EDGE = 8;
/** By then the press that opened the picker is over. */
const LISTEN_AFTER_MS = 10;

let closeOpened: Teardown | undefined;

/** Opens the full set of emoji, with a search. There is one at a time. */
export async function openEmojiPicker({ x, y, onPick, onClose }: EmojiPickerOptions): Promise<void> {
  closeOpened?.();
  const popup = document.createElement('div');
  popup.className = 'cvl-emoji-picker';
  popup.role = 'dialog';
  popup.ariaLabel = 'Emoji';
  popup.tabIndex = -1;
  popup.style.left = `${within(x, innerWidth - WIDTH)}px`;
  popup.style.top = `${within(y, innerHeight - HEIGHT)}px`;

  const listening = new AbortController();
  const close = (): void => {
    if (closeOpened !== close) return;
    closeOpened = undefined;
    listening.abort();
    popup.remove();
    onClose?.();
  };
  closeOpened = close;
  document.body.append(popup);
  // What is typed while the emoji are being read must not get into the page.
  popup.focus();
  setTimeout(() => closeFromOutside(popup, close, listening.signal), LISTEN_AFTER_MS);

  try {
    const picker = await createPicker((emoji) => {
      close();
      onPick(emoji);
    });
    if (closeOpened === close) popup.append(picker);
  } catch (error) {
    close();
    throw error;
  }
}

const within = (wanted: number, last: number): number => Math.max(EDGE, Math.min(wanted, last - EDGE));

function closeFromOutside(popup: HTMLElement, close: Teardown, signal: AbortSignal): void {
  const options = { capture: true, signal };
  window.addEventListener('pointerdown', ({ target }) => popup.contains(target as Node) || close(), options);
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      close();
    },
    options,
  );
}

async function createPicker(onPick: (emoji: string) => void): Promise<HTMLElement> {
  const [{ Picker }, { default: data }] = await Promise.all([import('emoji-mart'), import('@emoji-mart/data')]);
  const picker: unknown = new Picker({
    data,
    theme: document.documentElement.dataset['theme'] === 'dark' ? 'dark' : 'light',
    autoFocus: true,
    previewPosition: 'none',
    skinTonePosition: 'search',
    maxFrequentRows: 2,
    perLine: 8,
    onEmojiSelect: ({ native }: { native: string }) => onPick(native),
  });
  if (!(picker instanceof HTMLElement)) throw new Error('the emoji picker is not an element');
  for (const [name, token] of Object.entries(COLORS)) picker.style.setProperty(`--rgb-${name}`, channels(token));
  return picker;
}

const COLORS = { background: '--popover', color: '--popover-foreground', accent: '--primary', input: '--popover' };

/** The picker takes its colours as three numbers. */
function channels(token: string): string {
  const context = new OffscreenCanvas(1, 1).getContext('2d')!;
  context.fillStyle = getComputedStyle(document.documentElement).getPropertyValue(token);
  context.fillRect(0, 0, 1, 1);
  return context.getImageData(0, 0, 1, 1).data.slice(0, 3).join(', ');
}
