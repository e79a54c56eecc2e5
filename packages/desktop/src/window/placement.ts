/*
 * Keeps the last known place of a window and tells listeners when a fresh look at the browser
 * finds another. `start` reads the first bounds, so that `put`, `look` and `keepSize` have
 * something to compare with. Both `put` and `keepSize` send bounds and then look again, so
 * listeners hear of the window's actual place and not of the wished one.
 */
import type { Stop } from '../stop.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Session } from '../browser/pipe.ts';

/** A place on the screen, in the pixels of pages. */
export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The box is the one of the normal state, also while the window is maximized. */
export interface Placement extends Box {
  maximized: boolean;
}

export interface Size {
  width: number;
  height: number;
}

interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

/** Where a window is. The browser tells of no change, so somebody has to look. */
export class PlacementWatch {
  readonly #browser: Session;
  readonly #windowId: number;
  readonly #smallest: Size;
  readonly #changed = new Emitter<Placement>();
  #placement: Placement;

  static async start(browser: Session, targetId: string, smallest: Size): Promise<PlacementWatch> {
    const found = await browser.send<{ windowId: number; bounds: Bounds }>('Browser.getWindowForTarget', { targetId });
    return new PlacementWatch(browser, found.windowId, smallest, placementOf(found.bounds));
  }

  private constructor(browser: Session, windowId: number, smallest: Size, placement: Placement) {
    this.#browser = browser;
    this.#windowId = windowId;
    this.#smallest = smallest;
    this.#placement = placement;
  }

  get now(): Placement {
    return { ...this.#placement };
  }

  onChange(hear: (placement: Placement) => void): Stop {
    return this.#changed.on(hear);
  }

  /**
   * The box goes first, on its own, because the browser takes no sides together with a maximized
   * state; that box is also what the window returns to.
   */
  async put({ maximized, ...box }: Placement): Promise<void> {
    const last = this.#placement;
    if (Object.entries(box).some(([side, value]) => last[side as keyof Box] !== value)) await this.#set(boundsOf(box));
    if (maximized) await this.#set({ windowState: 'maximized' });
    await this.look();
  }

  async look(): Promise<void> {
    const windowId = this.#windowId;
    const { bounds } = await this.#browser.send<{ bounds: Bounds }>('Browser.getWindowBounds', { windowId });
    const last = this.#placement;
    const { maximized, ...box } = placementOf(bounds);
    // Only a normal window shows its normal box. If one at 900 by 600 is maximized to 1920 by
    // 1080, the size stays 900 by 600 and `maximized` turns true; minimizing it then leaves both
    // as they are.
    this.#placement =
      bounds.windowState === 'normal' ? { ...box, maximized } : { ...last, maximized: maximized || last.maximized };
    // Comparing as text works because both branches above give the keys in the same order.
    if (JSON.stringify(this.#placement) !== JSON.stringify(last)) this.#changed.emit(this.now);
  }

  /** Window managers let people make the window smaller than its page can be; this puts it back. */
  async keepSize(): Promise<void> {
    // The stored size may be from before the resize.
    await this.look();
    const { width, height, maximized } = this.#placement;
    // With a smallest width of 760, a window of 500 by 610 becomes 760 by 610 if 610 is high
    // enough; its position is not sent.
    const size = { width: Math.max(width, this.#smallest.width), height: Math.max(height, this.#smallest.height) };
    if (maximized || (size.width === width && size.height === height)) return;
    await this.#set(size);
    await this.look();
  }

  async #set(bounds: Partial<Bounds>): Promise<void> {
    await this.#browser.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
  }
}

/** Moves a window that nobody watches yet. */
export async function putWindow(
  browser: Session,
  targetId: string,
  { x, y, width, height }: Partial<Box>,
): Promise<void> {
  const { windowId } = await browser.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId });
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } });
}

const boundsOf = ({ x, y, width, height }: Box): Partial<Bounds> => ({ left: x, top: y, width, height });

function placementOf({ left, top, width, height, windowState }: Bounds): Placement {
  return { x: left, y: top, width, height, maximized: windowState === 'maximized' };
}
