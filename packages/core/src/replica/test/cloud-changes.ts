// A workspace, and what others may do to it between two rounds.
import type { OtherDevice } from './other-device.ts';

/**
 * The name a.md recurs in Data, F, G and H, so a move between these folders needs a new name or a
 * free place.
 */
export const sampleContent = {
  'Data/a.md': 'a\n',
  'Data/b.md': 'b\n',
  'Data/c.txt': 'c\n',
  'Data/F/F.md': 'folder page\n',
  'Data/F/a.md': 'F/a\n',
  'Data/F/G/a.md': 'F/G/a\n',
  'Data/H/a.md': 'H/a\n',
  'Data/H/c.txt': 'H/c\n',
  'Team/Skills/x.md': 'skill\n',
};
/**
 * A change has to await each of its steps, because every path is looked up in the workspace as it
 * is when the step is called.
 */
export type CloudChange = (other: OtherDevice) => Promise<void>;

export const cloudChanges = {
  'texts and bytes': async (other) => {
    await other.write('Data/a.md', 'a, again\n');
    await other.write('Data/c.txt', 'c, again\n');
    await other.write('Data/New/d.md', 'd\n');
  },
  'new names': async (other) => {
    await other.rename('Data/a.md', 'z.md');
    await other.rename('Data/c.txt', 'z.txt');
    await other.rename('Data/F', 'E');
    // The folder already has its new name here, so its page is found under E.
    await other.rename('Data/E/F.md', 'E.md');
    await other.write('Data/E/a.md', 'E/a\n');
  },
  'new places': async (other) => {
    await other.move('Data/F/G', 'Data/H');
    // F has an a.md of its own, so the page takes another name on the way; c.txt below does so for
    // the same reason.
    await other.move('Data/a.md', 'Data/F', 'z.md');
    await other.move('Data/H/c.txt', 'Data', 'd.txt');
    await other.move('Data/b.md', 'Team/Skills');
  },
  'swapped names': async (other) => {
    await other.rename('Data/a.md', 'x.md');
    // This name is free only since the line before. At the end a.md reads "b" and b.md reads "a".
    await other.rename('Data/b.md', 'a.md');
    await other.rename('Data/x.md', 'b.md');
  },
  'swapped folders': async (other) => {
    await other.rename('Data/F', 'X');
    await other.rename('Data/H', 'F');
    await other.rename('Data/X', 'H');
  },
  'a folder in the place of the one that it was in': async (other) => {
    await other.move('Data/F/G', 'Data', 'X');
    // G left as X beforehand, so this takes only F.md and F's own a.md. Afterwards Data/F/a.md
    // reads "F/G/a".
    await other.delete('Data/F');
    await other.rename('Data/X', 'F');
  },
  deletes: async (other) => {
    await other.delete('Data/a.md');
    await other.delete('Data/F');
    await other.delete('Data/H/c.txt');
  },
  'what left a folder before it was deleted': async (other) => {
    await other.move('Data/F/G', 'Data');
    await other.move('Data/F/a.md', 'Data/H', 'b.md');
    await other.delete('Data/F');
  },
  'a folder in the place of a page, and a file in that of a folder': async (other) => {
    await other.delete('Data/c.txt');
    // The path of a file becomes that of a folder, which works only once the file is gone.
    await other.write('Data/c.txt/d.md', 'd\n');
    await other.delete('Data/H');
    await other.write('Data/H', 'no folder any more\n');
  },
  'restored at once': async (other) => {
    await other.delete('Data/a.md');
    await other.restore();
    await other.delete('Data/F');
    await other.restore();
  },
  'restored beside a new one': async (other) => {
    await other.delete('Data/a.md');
    await other.write('Data/a 2.md', 'new\n');
    await other.delete('Data/F');
    // Brings back F alone, as the last one deleted; the old a.md stays deleted beside the new
    // page.
    await other.restore();
  },
} satisfies Record<string, CloudChange>;
