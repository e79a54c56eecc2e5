/**
 * Knows where dropped and picked files lie on disk. A page cannot ask for that and wait, so the shell is told when files
 * may be coming, and writes their paths into the page while `readPaths` pauses.
 */
export class DiskPaths {
  readonly #expect: (files: boolean) => void;
  readonly #known = new WeakMap<File, string>();

  constructor(expect: (files: boolean) => void) {
    this.#expect = expect;
    addEventListener('dragenter', ({ dataTransfer }) => dataTransfer?.types.includes('Files') && expect(true), true);
    addEventListener('dragleave', ({ relatedTarget }) => relatedTarget === null && expect(false), true);
    addEventListener('drop', ({ dataTransfer }) => this.#learn(dataTransfer?.files), true);
    addEventListener('click', (event) => this.#picking(event.composedPath()[0]), true);
    for (const name of ['click', 'showPicker'] as const) {
      const open = HTMLInputElement.prototype[name];
      const picking = (input: HTMLInputElement): void => this.#picking(input);
      HTMLInputElement.prototype[name] = function (this: HTMLInputElement) {
        // The click on an input outside the document reaches nobody else.
        if (!this.isConnected || name === 'showPicker') picking(this);
        open.call(this);
      };
    }
  }

  of(file: File): string {
    return this.#known.get(file) ?? '';
  }

  #picking(input: unknown): void {
    if (!(input instanceof HTMLInputElement) || input.type !== 'file') return;
    this.#expect(true);
    input.addEventListener('change', () => this.#learn(input.files), { capture: true, once: true });
    input.addEventListener('cancel', () => this.#expect(false), { once: true });
  }

  #learn(list: FileList | null | undefined): void {
    const files = [...(list ?? [])];
    if (!files.length) return;
    const paths = readPaths(files);
    for (const [i, file] of files.entries()) this.#known.set(file, paths[i]!);
    this.#expect(false);
  }
}

/** The shell finds this function by its name and its variables by theirs. */
function readPaths(files: readonly File[]): string[] {
  const paths: string[] = [];
  // oxlint-disable-next-line no-debugger -- this pause is what the shell waits for
  debugger;
  return files.map((_, i) => paths[i] ?? '');
}
