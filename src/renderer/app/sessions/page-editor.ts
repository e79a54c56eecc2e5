/** What the rest of the window asks of an open page editor. The editor's own code comes with the first page. */
export interface PageEditor {
  hasFocus(): boolean;
  focus(): void;
  setSourceMode(on: boolean): void;
  setReadOnly(on: boolean): void;
  /** The formats at the cursor, by their keys. */
  activeFormats(): ReadonlySet<string>;
  /** Runs a formatting command or an undo step by its key; an unknown key does nothing. */
  exec(key: string): void;
  /** Null stands for the plain colour. */
  setHighlight(color: string | null): void;
  removeHighlight(): void;
  /** At the cursor, as if typed there. */
  typeText(text: string): void;
  insertFiles(files: readonly File[]): void;
  /** Counts from 1; a number beyond the end stands for the last line. */
  goToLine(line: number): void;
  /** Selects the first of the texts that occurs, whatever its letter case. */
  revealText(texts: readonly string[]): boolean;
}
