/*
 * Shows the page on which a person picks a file, a folder or the place for a new file, and passes
 * the path, or null on cancelling, to a callback. #go asks the wire for a folder, fills the list
 * and clears the choice; the other methods work on that #folder. The choice is either a row,
 * #current, or text typed into the place field, and taking up one drops the other. Requests run
 * inside #guard, so a failure appears as text and the page stays open for another try.
 */
import type { Folder, FolderEntry } from '../src/questions/folder-list.ts';
import { QUESTION } from '../src/window/inner.ts';
import type { QuestionPage } from '../src/questions/drawn-questions.ts';
import { icon, make } from './elements.ts';
import type { WireEnd } from './wire.ts';

type Question = Extract<QuestionPage, { kind: 'path' }>;

const FOLDER =
  'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z';
const FILE =
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5';

const SAME_WORD_MS = 1_000;

/** A person's way through the folders of this computer to one path. */
export class PathChooser {
  readonly #question: Question;
  readonly #wire: WireEnd['wire'];
  readonly #answer: (path: string | null) => void;
  readonly #place = make('input', { ariaLabel: 'Folder', spellcheck: false });
  readonly #name = make('input', { ariaLabel: 'Name', spellcheck: false });
  readonly #up = make('button', { type: 'button' }, 'Up');
  readonly #list = make('div', { role: 'listbox', tabIndex: 0, ariaLabel: 'Contents' });
  readonly #problem = make('div', { role: 'alert' });
  readonly #choose = make('button', { type: 'button', className: 'usual' });
  #folder: Folder | undefined;
  /**
   * One of the objects in #folder.entries, compared by identity, so it has to be cleared when
   * another folder is listed.
   */
  #current: FolderEntry | undefined;
  /** What was typed to find a name in the list, and when its last letter came. */
  #sought = { text: '', at: 0 };
  /** The file that the person was told would be replaced. */
  #replaces = '';

  constructor(question: Question, wire: WireEnd['wire'], answer: (path: string | null) => void) {
    this.#question = question;
    this.#wire = wire;
    this.#answer = answer;
  }

  open(): void {
    const { want, name, button, folder } = this.#question;
    const cancel = make('button', { type: 'button', onclick: () => this.#answer(null) }, 'Cancel');
    const newFolder = make('button', { type: 'button', onclick: () => this.#newFolder() }, 'New folder');
    this.#choose.textContent = button;
    this.#choose.onclick = () => this.#guard(() => this.#finish());
    this.#up.onclick = () => this.#folder?.parent && this.#go(this.#folder.parent);
    this.#place.oninput = () => this.#point(undefined);
    this.#name.value = name;
    document.body.append(
      make(
        'div',
        { className: 'bar' },
        this.#up,
        this.#place,
        ...(want === 'folder' || want === 'new-file' ? [newFolder] : []),
      ),
      this.#list,
      ...(want === 'new-file' ? [make('div', { className: 'bar' }, 'Name', this.#name)] : []),
      this.#problem,
      make('footer', {}, cancel, this.#choose),
    );
    // Listens in the bubbling phase, which lets the field for a new folder keep Enter and Escape
    // to itself.
    addEventListener('keydown', (event) => this.#key(event));
    this.#go(folder);
    if (want === 'new-file') this.#name.select();
    else this.#list.focus();
  }

  #go(path: string): void {
    this.#guard(async () => {
      // Assigned once the answer is there: if the request fails, the old folder and its list stay
      // usable.
      this.#folder = (await this.#wire.ask(QUESTION.list, path)) as Folder;
      // #isTyped compares the field with this path, so the two must agree after each listing.
      this.#place.value = this.#folder.path;
      this.#up.disabled = this.#folder.parent === null;
      const rows = this.#folder.entries.map((entry) => this.#row(entry));
      this.#list.replaceChildren(...(rows.length ? rows : [make('p', {}, 'Nothing to choose here.')]));
      this.#point(undefined);
    });
  }

  #row(entry: FolderEntry): HTMLElement {
    const row = make('div', { role: 'option' }, icon(entry.isFolder ? FOLDER : FILE, 14), entry.name);
    row.onclick = () => this.#point(entry);
    row.ondblclick = () => this.#enter(entry);
    return row;
  }

  #point(entry: FolderEntry | undefined): void {
    this.#current = entry;
    // The index of an option is the index of its entry. The field for a new folder and the text of
    // an empty list have no option role, so they do not shift it.
    for (const [i, row] of [...this.#list.querySelectorAll('[role=option]')].entries()) {
      row.ariaSelected = String(this.#folder?.entries[i] === entry);
      if (row.ariaSelected === 'true') row.scrollIntoView({ block: 'nearest' });
    }
    // Drops a typed place; otherwise #finish would prefer it to the row just chosen.
    if (entry && this.#folder) this.#place.value = this.#folder.path;
    if (entry && !entry.isFolder) this.#name.value = entry.name;
    // A typed place may turn out to be a file, so it enables the button until #finish has looked
    // it up.
    this.#choose.disabled = this.#question.want === 'file' && !this.#isTyped() && (!entry || entry.isFolder);
  }

  /** The person has typed a place, and is not there yet. */
  #isTyped(): boolean {
    return this.#place.value.trim() !== (this.#folder?.path ?? '') && this.#place.value.trim() !== '';
  }

  #findTyped(): Promise<FolderEntry> {
    return this.#wire.ask(QUESTION.findTyped, this.#place.value, this.#folder?.path ?? '/') as Promise<FolderEntry>;
  }

  #enter(entry: FolderEntry): void {
    // #finish does not get the entry: it reads #current or the typed place, which the clicks or
    // the typing have set before.
    if (entry.isFolder) this.#go(entry.path);
    else this.#guard(() => this.#finish());
  }

  async #finish(): Promise<void> {
    const { want } = this.#question;
    const typed = this.#isTyped() ? await this.#findTyped() : undefined;
    // May also be the path of a file, when one was typed.
    const folder = typed?.path ?? this.#folder?.path ?? '';
    // Where a file is wanted, a typed folder is opened instead of being given as the answer.
    if (want === 'file' && typed?.isFolder) return this.#go(folder);
    // Typing clears #current, so a typed path gets through here. With neither a row nor typing,
    // the open folder itself is the answer.
    if (want !== 'new-file') return this.#answer(this.#current?.path ?? folder);
    const name = this.#name.value.trim();
    if (!name || name.includes('/')) throw new Error('A file cannot have this name.');
    // Removing a final slash lets "/" and "a.txt" give "/a.txt", not "//a.txt".
    const path = `${folder.replace(/\/$/, '')}/${name}`;
    // The first attempt at an existing path ends in the message below. A second one with the same
    // path goes through, while a different path is checked anew.
    if (path !== this.#replaces && (await this.#wire.ask(QUESTION.exists, path))) {
      this.#replaces = path;
      this.#choose.textContent = 'Replace';
      throw new Error(`${name} is already there.`);
    }
    this.#answer(path);
  }

  #newFolder(): void {
    const name = make('input', { ariaLabel: 'Name of the new folder' });
    name.onkeydown = (event) => {
      if (event.key !== 'Enter' && event.key !== 'Escape') return;
      // Otherwise Escape would reach #key and cancel the whole question.
      event.stopPropagation();
      // Listing the folder again replaces the children of the list, and the field goes with them.
      if (event.key === 'Escape') return this.#go(this.#folder!.path);
      this.#guard(async () =>
        this.#go((await this.#wire.ask(QUESTION.makeFolder, this.#folder!.path, name.value)) as string),
      );
    };
    this.#list.prepend(make('div', { className: 'bar' }, name));
    name.focus();
  }

  /**
   * The order of the branches matters: Enter in the fields is handled before isTyping hands other
   * keys to them. Branches that return leave the key to the browser, and the rest reach
   * preventDefault.
   */
  #key(event: KeyboardEvent): void {
    const { entries = [], parent } = this.#folder ?? {};
    const at = this.#current ? entries.indexOf(this.#current) : -1;
    const isTyping = event.target instanceof HTMLInputElement;
    if (event.key === 'Escape') this.#answer(null);
    else if (event.key === 'Enter' && event.target === this.#place) {
      // The first time it leads to what was typed, and the second time it is taken.
      if (this.#question.want === 'folder' && !this.#isTyped()) this.#choose.click();
      else this.#guard(async () => this.#enter(await this.#findTyped()));
    } else if (event.key === 'Enter' && event.target === this.#name) this.#choose.click();
    else if (event.key === 'Enter' && event.target === this.#list) {
      if (this.#current) this.#enter(this.#current);
    } else if (isTyping) return;
    else if (event.key === 'ArrowDown') this.#point(entries[Math.min(at + 1, entries.length - 1)]);
    else if (event.key === 'ArrowUp') this.#point(entries[Math.max(at - 1, 0)]);
    else if (event.key === 'Backspace' && parent) this.#go(parent);
    else if (event.key.length !== 1 || event.ctrlKey || event.metaKey || event.altKey) return;
    else if ('/~'.includes(event.key)) return this.#typePlace();
    else if (event.target === this.#list) this.#seek(event);
    else return;
    event.preventDefault();
  }

  /** Whoever begins a path means to type all of it. */
  #typePlace(): void {
    // The key press is not prevented, so its character lands in the newly focused field and
    // replaces the selected path.
    this.#place.focus();
    this.#place.select();
  }

  /** Letters lead to the first name that begins with them. */
  #seek({ key, timeStamp }: KeyboardEvent): void {
    const { text, at } = this.#sought;
    // "d" at 5000 and "o" at 5400 look for "do"; a "c" at 6500 comes 1100 later and starts a new
    // word.
    const isSameWord = timeStamp - at < SAME_WORD_MS;
    this.#sought = { text: (isSameWord ? text + key : key).toLowerCase(), at: timeStamp };
    const found = this.#folder?.entries.find(({ name }) => name.toLowerCase().startsWith(this.#sought.text));
    if (found) this.#point(found);
  }

  /** What goes wrong is told in place, in one sentence. */
  #guard(work: () => Promise<void>): void {
    this.#problem.textContent = '';
    work().catch(
      (error: unknown) => (this.#problem.textContent = error instanceof Error ? error.message : String(error)),
    );
  }
}
