// What can happen on one device. What makes no sense where it comes does nothing.
import { isCanvasPath, isPagePath, isUnderFolder, parentPathOf } from '@corvelane/protocol';
import type { CloudWorkspace } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { everIn } from './faults.ts';
import { type Ledger, wordOf, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import type { Step } from './steps.ts';

interface Scene {
  machine: Machine;
  ledger: Ledger;
  workspace: CloudWorkspace;
}
/**
 * Both paths are there even for a deed that uses one; only the word may be missing.
 */
type Deed = (scene: Scene, step: Required<Pick<Step, 'path' | 'to'>> & Pick<Step, 'word'>) => unknown;

/**
 * For a folder, the words of everything below it; for a file, its own.
 */
const wordsAt = (machine: Machine, path: string): string[] =>
  Array.from(machine.contents()).flatMap(([at, text]) => (isUnderFolder(path, at) ? wordsIn(text) : []));

/**
 * The root is the empty path, which is accepted without asking the machine.
 */
const isFolderOrRoot = (machine: Machine, path: string): boolean => path === '' || machine.isFolder(path);

/** Whether something can be called so. */
const fits = (machine: Machine, path: string, to: string): boolean =>
  path !== to &&
  isPagePath(path) === isPagePath(to) &&
  isCanvasPath(path) === isCanvasPath(to) &&
  !isUnderFolder(path, to) &&
  isFolderOrRoot(machine, parentPathOf(to));

/**
 * Has to come before the deed itself, because it reads the words at the paths as they still are. A
 * word counts as written from here on, and faultsOf will look for it.
 */
function works({ machine, ledger }: Scene, paths: readonly string[], word?: string): void {
  ledger.touch(
    machine.name,
    paths.flatMap((path) => wordsAt(machine, path)),
  );
  if (word !== undefined) ledger.written.add(wordOf(word));
}

const withWord = (text: string, word = ''): string => `${text}${wordOf(word)}\n`;

/** Another program takes a file away, with whatever the cloud never had of it. */
function removedByWill({ machine, ledger, workspace }: Scene, path: string): void {
  // Call it while the file is still there. A word that the cloud ever had may survive in an old
  // version only, while one that it never had may vanish altogether; faultsOf excuses the two
  // differently.
  const known = everIn(workspace);
  for (const word of wordsAt(machine, path)) (known.has(word) ? ledger.overwritten : ledger.letGo).add(word);
}

/**
 * Notes which words must not come back after a delete, so it has to run before the files go.
 */
function expectGone({ machine, ledger }: Scene, path: string): void {
  ledger.touch(machine.name, []);
  const others = Array.from(machine.contents()).filter(([at, text]) => text !== null && !isUnderFolder(path, at));
  const elsewhere = new Set(others.flatMap(([, text]) => wordsIn(text)));
  // Nothing is expected unless this machine is alone, some file with text remains elsewhere, and
  // no folder is excluded. Folders that remain do not count as others.
  if (!ledger.isAlone(machine.name) || others.length === 0 || machine.excluded.length > 0) return;
  // A word that another file holds too may still be seen: if the deleted file has p and q, and a
  // second file has q, only p is noted.
  for (const word of wordsAt(machine, path)) if (!elsewhere.has(word)) ledger.gone.add(word);
}

/** A folder that loses all it has deletes nothing, and gets back what went before as well. */
function noteEmptied({ machine, ledger }: Scene): void {
  // Looks at what is left, so it belongs after the delete.
  if (machine.contents().size === 0) ledger.expectNothingGone(machine.name);
}

/**
 * The common course of saving and replacing, which differ only in how the machine puts the text on
 * the disk.
 */
const byProgram =
  (write: (machine: Machine, path: string, text: string) => void): Deed =>
  (scene, { path, word }) => {
    const { machine, ledger } = scene;
    if (machine.isFolder(path) || !isFolderOrRoot(machine, parentPathOf(path))) return;
    works(scene, [path], word);
    // Adds the word to what the file says now, so the words already there stay.
    write(machine, path, withWord(machine.read(path), word));
    // Read again after the write, so the new word is among them.
    ledger.changedOutside(machine.name, wordsAt(machine, path));
  };
const save = byProgram((machine, path, text) => machine.save(path, text));

const makeFolder: Deed = (scene, { path }) => {
  const { machine } = scene;
  if (machine.has(path) || !isFolderOrRoot(machine, parentPathOf(path))) return;
  works(scene, [path]);
  machine.makeFolder(path);
};

const rename: Deed = (scene, { path, to }) => {
  const { machine, ledger } = scene;
  if (!machine.has(path) || !fits(machine, path, to)) return;
  // A file may take the place of a file, but with a folder on either side nothing happens.
  if (machine.has(to) && (machine.isFolder(to) || machine.isFolder(path))) return;
  works(scene, [path]);
  // The words at the target are noted before the rename replaces them.
  if (machine.has(to)) removedByWill(scene, to);
  machine.rename(path, to);
  ledger.changedOutside(machine.name, wordsAt(machine, to));
};

const remove: Deed = (scene, { path }) => {
  const { machine } = scene;
  if (!machine.has(path)) return;
  // The first two calls read the words that are about to go, and the last looks at what remains,
  // so the removal has to stand between them.
  expectGone(scene, path);
  removedByWill(scene, path);
  machine.remove(path);
  noteEmptied(scene);
};

/** What other programs do. */
export const outside: Readonly<Record<string, Deed>> = {
  save,
  replace: byProgram((machine, path, text) => machine.replace(path, text)),
  mkdir: makeFolder,
  mv: rename,
  rm: remove,
  swap(scene, { path, to }) {
    const { machine, ledger } = scene;
    const isPair = machine.has(path) && machine.has(to) && machine.isFolder(path) === machine.isFolder(to);
    // `fits` refuses a target inside the path; the second check refuses the reverse, since a
    // folder cannot change places with something within it.
    if (!isPair || !fits(machine, path, to) || isUnderFolder(to, path)) return;
    works(scene, [path, to]);
    // A spare name in the root keeps the first one from being overwritten while the second moves
    // to its place.
    machine.rename(path, 'swapping');
    machine.rename(to, path);
    machine.rename('swapping', to);
    ledger.changedOutside(
      machine.name,
      [path, to].flatMap((at) => wordsAt(machine, at)),
    );
  },
};

/** What a person does while the application is closed, by other means. */
export const whileClosed: Readonly<Record<string, Deed>> = {
  write: save,
  folder: makeFolder,
  move: rename,
  delete: remove,
};

/** What a person does in the application. */
export const inside: Readonly<Record<string, Deed>> = {
  write(scene, { path, word }) {
    const { machine } = scene;
    const folder = parentPathOf(path);
    // Unlike a save from outside, a missing parent folder does not stop this; only a parent that
    // is there as a file does.
    if (machine.isFolder(path) || (machine.has(folder) && !isFolderOrRoot(machine, folder))) return;
    works(scene, [path], word);
    // What the application shows may lag behind the disk. If the file has p and q and only p is
    // shown, the write drops q, which is therefore noted as overwritten first.
    const shown = machine.shown(path);
    // Another program saved it a moment ago, and nobody has looked yet. The history has that text.
    for (const unseen of wordsIn(machine.read(path))) if (!shown.includes(unseen)) scene.ledger.overwritten.add(unseen);
    return machine.write(path, withWord(shown, word));
  },
  folder(scene, { path }) {
    const { machine } = scene;
    if (machine.has(path) || !isFolderOrRoot(machine, parentPathOf(path))) return;
    works(scene, [path]);
    return machine.createFolder(path);
  },
  move(scene, { path, to }) {
    const { machine } = scene;
    // A taken target stops the move, whereas a rename by another program may replace a file.
    if (!machine.has(path) || machine.has(to) || !fits(machine, path, to)) return;
    works(scene, [path]);
    return machine.move(path, to);
  },
  // Unlike a removal from outside, this excuses no words: faultsOf still has to find them
  // somewhere current, such as the trash.
  async delete(scene, { path }) {
    const { machine } = scene;
    if (!machine.has(path)) return;
    expectGone(scene, path);
    await machine.delete(path);
    noteEmptied(scene);
  },
  restore({ machine, ledger }, { path }) {
    // What comes back may hold words that an earlier delete had noted as gone.
    ledger.expectNothingGone(machine.name);
    return machine.restore(path);
  },
  open({ machine }, { path }) {
    if (isPagePath(path) && machine.has(path) && !machine.open.has(path)) return machine.openPage(path);
  },
  type(scene, { path, word }) {
    const { machine } = scene;
    // Typing needs a page that was opened before and has not been taken away since.
    if (!machine.open.has(path) || !machine.has(path)) return;
    works(scene, [path], word);
    // Only the new line is handed over, not the whole text as in a write.
    machine.type(path, withWord('', word));
  },
  close: ({ machine }, { path }) => machine.close(path),
  exclude({ machine, ledger }, { path }) {
    // Once the machine has an excluded folder, expectGone notes no more words for it.
    ledger.expectNothingGone('cloud');
    return machine.exclude(path);
  },
};
