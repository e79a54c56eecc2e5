import { XDisplay } from './x-display.ts';

/** What a window is called until its page has a title: the browser makes that up from the address. */
const FROM_ADDRESS = /^[a-z.]*_/;
const TITLES = ['_NET_WM_NAME', '_NET_WM_ICON_NAME', 'WM_NAME'];
const ICON = '_NET_WM_ICON';
export const ICON_SIZE = 192;

/**
 * The windows of one process as the window manager shows them. The browser names new ones by their address, and gives
 * them icons of 16 pixels.
 */
export class ShownWindows {
  readonly #display: XDisplay;
  readonly #process: number;
  readonly #title: string;
  readonly #known = new Set<number>();
  readonly #own = new Set<number>();
  readonly #boxes = new Set<number>();
  #icon: Buffer | undefined;

  /** Undefined where no such display is in use. */
  static async of(process: number, title: string): Promise<ShownWindows | undefined> {
    const display = await XDisplay.open();
    return display && new ShownWindows(display, process, title);
  }

  private constructor(display: XDisplay, process: number, title: string) {
    this.#display = display;
    this.#process = process;
    this.#title = title;
    display.changed.on(({ window }) => void (window === display.root ? this.#look() : this.#dress(window)));
    display.watch(display.root);
    void this.#look();
  }

  end(): void {
    this.#display.close();
  }

  /** Has the window manager keep another process' windows in front of the first one here, to which they belong. */
  keepInFront(process: number): void {
    this.#boxes.add(process);
  }

  /** Takes the colours of all points, each as red, green, blue and how opaque it is. */
  showIcon(pixels: Uint8Array): void {
    const icon = Buffer.alloc(8 + pixels.length);
    icon.writeUInt32LE(ICON_SIZE, 0);
    icon.writeUInt32LE(ICON_SIZE, 4);
    for (let at = 0; at < pixels.length; at += 4) {
      const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.subarray(at, at + 4);
      icon.set([blue, green, red, alpha], 8 + at);
    }
    this.#icon = icon;
    for (const window of this.#own) void this.#dress(window);
  }

  async #look(): Promise<void> {
    const list = await this.#display.read(this.#display.root, '_NET_CLIENT_LIST');
    const windows = numbersIn(list?.value).filter((window) => !this.#known.has(window));
    for (const window of windows) this.#known.add(window);
    for (const window of windows) {
      const [process = 0] = numbersIn((await this.#display.read(window, '_NET_WM_PID'))?.value);
      if (this.#boxes.has(process)) await this.#belongHere(window);
      if (process !== this.#process) continue;
      this.#own.add(window);
      this.#display.watch(window);
      await this.#dress(window);
    }
  }

  async #belongHere(box: number): Promise<void> {
    const [first] = this.#own;
    if (first === undefined) return;
    const value = Buffer.alloc(4);
    value.writeUInt32LE(first);
    await this.#display.write(box, 'WM_TRANSIENT_FOR', { type: await this.#display.atom('WINDOW'), format: 32, value });
  }

  /** Every change of a window leads here, our own as well: what is right already is left alone. */
  async #dress(window: number): Promise<void> {
    const display = this.#display;
    for (const name of TITLES) {
      const shown = await display.read(window, name);
      if (shown && FROM_ADDRESS.test(shown.value.toString())) {
        await display.write(window, name, { ...shown, value: Buffer.from(this.#title) });
      }
    }
    const icon = this.#icon && (await display.read(window, ICON, 1));
    if (icon && numbersIn(icon.value)[0] !== ICON_SIZE)
      await display.write(window, ICON, { ...icon, value: this.#icon! });
  }
}

const numbersIn = (bytes?: Buffer): number[] =>
  Array.from({ length: (bytes?.length ?? 0) / 4 }, (_, i) => bytes!.readUInt32LE(4 * i));
