/** Lets the shell look into the page's variables, which makes every script slower while it lasts. */
type Watch = (files: boolean) => Promise<unknown>;

/**
 * Knows where dropped and picked files lie on disk. A page cannot ask for that and wait, so the shell writes the paths
 * into the page while `readPaths` pauses.
 */
export class DiskPaths {
  readonly #watch: Watch;
  readonly #paths = new WeakMap<File, string>();
  readonly #known = new WeakSet<Event>();

  constructor(watch: Watch) {
    this.#watch = watch;
    addEventListener(
      'dragenter',
      ({ dataTransfer }) => dataTransfer?.types.includes('Files') && void watch(true),
      true,
    );
    addEventListener('dragleave', ({ relatedTarget }) => relatedTarget === null && void watch(false), true);
    addEventListener('drop', ({ dataTransfer }) => this.#learn(dataTransfer?.files), true);
    addEventListener('change', (event) => this.#picked(event), true);
    // The window hears nothing of an input outside the document.
    const listen = (input: HTMLInputElement): void =>
      input.addEventListener('change', (event) => this.#picked(event), { capture: true, once: true });
    HTMLInputElement.prototype.click = function (this: HTMLInputElement) {
      if (this.type === 'file' && !this.isConnected) listen(this);
      HTMLElement.prototype.click.call(this);
    };
  }

  of(file: File): string {
    return this.#paths.get(file) ?? '';
  }

  /** Holds the event back until the paths are known; nobody but the page waits for it. */
  #picked(event: Event): void {
    const input = event.target;
    if (!(input instanceof HTMLInputElement) || !input.files?.length || this.#known.has(event)) return;
    event.stopImmediatePropagation();
    const again = new Event('change', { bubbles: true });
    this.#known.add(again);
    void this.#watch(true).finally(() => {
      this.#learn(input.files);
      input.dispatchEvent(again);
    });
  }

  #learn(list: FileList | null | undefined): void {
    const files = [...(list ?? [])];
    if (!files.length) return;
    const paths = readPaths(files);
    for (const [i, file] of files.entries()) this.#paths.set(file, paths[i]!);
    void this.#watch(false);
  }
}

/** The shell finds this function by its name, and in it the two variables by theirs. */
function readPaths(files: readonly File[]): string[] {
  const paths: string[] = [];
  // oxlint-disable-next-line no-debugger -- this pause is what the shell waits for
  debugger;
  return files.map((_, i) => paths[i] ?? '');
}
