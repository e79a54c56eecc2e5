import type { Stop } from '../stop.ts';
import type { MessageLevel } from './console.ts';
import type { Trouble } from './loader.ts';
import type { PortTaker } from '../origin/origin-access.ts';
import type { Placement, Size } from './placement.ts';
import type { Wire } from './wire.ts';

export interface WindowOptions {
  placement?: Placement;
  smallest: Size;
  /** Shown wherever a page has painted nothing yet; as #rrggbb. */
  background: string;
  /** Source of a function that gets the PageWire before the page's own scripts run; `pageScript` makes one. */
  bridgeScript: string;
  /** Beginnings of addresses whose requests are to name their own origin as referrer, as some players demand. */
  selfReferring?: readonly string[];
  /** Asked when the person closes the window while its page would rather stay. It closes if nobody is asked. */
  mayLeave?: () => Promise<boolean>;
  /** For how many seconds a page may be busy before it counts as not responding. */
  patience?: number;
}

export type Colours = 'light' | 'dark';

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pastePlain' | 'delete' | 'selectAll';

/** A window of the application, which shows pages of the interface and nothing else. */
export interface AppWindow extends PortTaker {
  readonly open: boolean;
  readonly wire: Wire;
  /** Loads a page of the interface anew; the only way to navigate. Where that fails, there is trouble. */
  show(page: string, fragment?: string): Promise<void>;
  fragment(): string;
  placement(): Placement;
  setBackground(colour: string): void;
  /** What the documents in the page's frames see as the system's choice of light or dark. */
  setFrameColours(colours: Colours): void;
  /** To the front, also out of the minimized state. */
  raise(): Promise<void>;
  emptyCache(): Promise<void>;
  /** Ends the page's process, also when the page hangs. */
  endPage(): Promise<void>;
  /** On whatever has the keyboard focus in the page. */
  edit(command: EditCommand): Promise<void>;
  inspect(): Promise<void>;
  close(): Promise<void>;
  onPlacement(f: (placement: Placement) => void): Stop;
  onTrouble(f: (trouble: Trouble) => void): Stop;
  onResponding(f: (responding: boolean) => void): Stop;
  onFocus(f: () => void): Stop;
  /** Where the page wanted to go or what it wanted to open, which it never does itself; the address as written. */
  onLeave(f: (address: string) => void): Stop;
  /** The same for sandboxed documents. They may ask for many at once, and the address may carry what they have read. */
  onFrameLeave(f: (address: string) => void): Stop;
  onMessage(f: (level: MessageLevel, text: string) => void): Stop;
  onClosed(f: () => void): Stop;
}
