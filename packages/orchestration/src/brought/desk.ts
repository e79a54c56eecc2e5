import { randomUUID } from 'node:crypto';
import { cp, lstat, readdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { ThreadStore } from '@corvelane/agents/threads/store';
import { errorCode } from '@corvelane/protocol';
import { makeFolder, writeFileAtomic } from '@corvelane/storage';
import { BroughtConversations } from './conversations.ts';
import { restBroughtWork } from './rest.ts';

const APP_FOLDER = '.corvelane';
/** Holds the name of the device's desk that the application's folder itself is. */
const OWNER = 'desk';
const LATER_DESKS = 'devices';
const SWITCHES = 'switched-on.json';
const WORK = [SWITCHES, 'jobs-state.json', 'follow-ups.json', 'occurrences'];

/** What this device remembers outside of the folder. */
export interface Remembered {
  /** The names of its desks, which no stranger can guess. */
  readonly desks: readonly string[];
  /** It worked with this workspace before desks had names. */
  readonly isKnown: boolean;
}

export interface Desk {
  readonly path: string;
  /** Its name, when this device has it only since now. */
  readonly made?: string;
  /** Where devices that came later keep theirs. "any": this device came later itself. */
  readonly others: readonly string[] | 'any';
}

/**
 * Where this device keeps what it runs by itself: in the application's folder, where every version looks for it. But the
 * folder may come from a stranger, or be on several devices at once by a file service. So a device that finds another
 * one's work there gets a desk beside it, on which everything rests until the person switches it on. It reads no other
 * one's switches and changes none.
 */
export async function openDesk(root: string, { desks, isKnown }: Remembered): Promise<Desk> {
  const first = join(root, APP_FOLDER);
  const later = join(first, LATER_DESKS);
  const names = (await namesIn(later)).filter((name) => !name.startsWith('.'));
  const others = names.map((name) => join(later, name));
  const owner = await ownerOf(first);
  const own = desks.findLast((name) => name === owner || names.includes(name));
  if (own !== undefined) return own === owner ? { path: first, others } : { path: join(later, own), others: 'any' };

  const made = randomUUID();
  if (owner === null && (isKnown || (others.length === 0 && !(await hasWork(first))))) {
    if (!isKnown) await noteConversations(root, first);
    try {
      await writeFileAtomic(join(first, OWNER), made);
      return { path: first, made, others };
    } catch (error) {
      // Such as on a full disk, which keeps nobody from the workspace. It gets its name at another start.
      console.warn('this device could not note that it works in this folder', error);
      return { path: first, others };
    }
  }
  // Nobody takes it for a desk before it is whole.
  const unfinished = join(later, `.${made}`);
  await makeFolder(unfinished);
  try {
    await copyWork(await latestOf([first, ...others]), unfinished);
    await restBroughtWork(unfinished);
    await noteConversations(root, unfinished);
    await rename(unfinished, join(later, made));
  } catch (error) {
    await rm(unfinished, { recursive: true, force: true });
    throw error;
  }
  return { path: join(later, made), made, others: 'any' };
}

/** Asks for each by its name, as whoever reads it does: to many disks "Switched-On.json" is the same. */
async function hasWork(desk: string): Promise<boolean> {
  const found = await Promise.all(WORK.map((name) => lstat(join(desk, name)).catch(unlessMissing(null))));
  return found.some((file) => file !== null);
}

const noteConversations = async (root: string, desk: string): Promise<void> =>
  BroughtConversations.note(desk, await new ThreadStore(root).threadIds());

/** None behind a link: a stranger's folder could lead to the desks of one that this device knows. */
async function namesIn(folder: string): Promise<string[]> {
  const found = await lstat(folder).catch(unlessMissing(null));
  return found?.isDirectory() ? readdir(folder) : [];
}

/** Null: the desk is nobody's yet. */
async function ownerOf(desk: string): Promise<string | null> {
  const path = join(desk, OWNER);
  const found = await lstat(path).catch(unlessMissing(null));
  if (!found) return null;
  return found.isFile() ? readFile(path, 'utf8') : '';
}

/** Whoever moves to another computer finds there what was done on the last one. */
async function latestOf(desks: readonly string[]): Promise<string> {
  const dated = await Promise.all(
    desks.map(async (path) => {
      const found = await lstat(join(path, SWITCHES)).catch(unlessMissing(null));
      return { path, at: found?.mtimeMs ?? 0 };
    }),
  );
  return dated.reduce((latest, desk) => (desk.at > latest.at ? desk : latest)).path;
}

async function copyWork(from: string, to: string): Promise<void> {
  // A stranger's folder may hold links and pipes.
  const isPlain = async (path: string): Promise<boolean> => {
    const found = await lstat(path);
    return found.isFile() || found.isDirectory();
  };
  for (const name of WORK) {
    await cp(join(from, name), join(to, name), { recursive: true, filter: isPlain }).catch(unlessMissing(undefined));
  }
}

function unlessMissing<T>(otherwise: T): (error: unknown) => T {
  return (error) => {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return otherwise;
    throw error;
  };
}
