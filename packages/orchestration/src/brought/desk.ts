import { randomUUID } from 'node:crypto';
import { cp, lstat, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { ThreadStore } from '@corvelane/agents/threads/store';
import { errorCode } from '@corvelane/protocol';
import { makeFolder } from '@corvelane/storage';
import { BroughtConversations } from './conversations.ts';
import { restBroughtWork } from './rest.ts';

const APP_FOLDER = '.corvelane';
const DESKS = join(APP_FOLDER, 'devices');
const SWITCHES = 'switched-on.json';
/** What a desk holds. Before there were desks, it stood in the application's folder itself. */
const KEPT = [SWITCHES, 'jobs-state.json', 'follow-ups.json', 'brought-threads.json', 'occurrences'];

/** What this device remembers outside of the folder. */
export interface Remembered {
  /** The names of its desks, which no stranger can guess. */
  readonly desks: readonly string[];
  /** It worked with this workspace before there were desks. */
  readonly isKnown: boolean;
}

export interface Desk {
  readonly path: string;
  /** Its name, when it was made just now. */
  readonly made?: string;
}

/**
 * Where this device keeps what it runs by itself. The folder may have come from a stranger, or be on several devices at
 * once by a file service, so each device has a desk of its own there: it reads no other one's switches and changes none.
 * Where none of its desks stands, everything rests until the person switches it on.
 */
export async function openDesk(root: string, { desks, isKnown }: Remembered): Promise<Desk> {
  const there = await namesIn(join(root, DESKS));
  const own = desks.find((name) => there.includes(name));
  if (own) return { path: join(root, DESKS, own) };

  const made = randomUUID();
  const path = join(root, DESKS, made);
  // Nobody takes it for a desk before it is whole.
  const unfinished = join(root, DESKS, `.${made}`);
  await makeFolder(unfinished);
  try {
    await copyDesk(isKnown ? join(root, APP_FOLDER) : await latestDesk(root, there), unfinished);
    if (!isKnown) await restBroughtWork(unfinished);
    const conversations = await new ThreadStore(root).threadIds();
    await BroughtConversations.note(unfinished, conversations, isKnown ? 'here' : 'elsewhere');
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { recursive: true, force: true });
    throw error;
  }
  return { path, made };
}

/** None behind a link: a stranger's folder could lead to the desks of one that this device knows. */
async function namesIn(folder: string): Promise<string[]> {
  const found = await lstat(folder).catch(unlessMissing(null));
  return found?.isDirectory() ? readdir(folder) : [];
}

/** Whoever moves to another computer finds there what was done on the last one. */
async function latestDesk(root: string, names: readonly string[]): Promise<string> {
  const desks = names.filter((name) => !name.startsWith('.')).map((name) => join(root, DESKS, name));
  const dated = await Promise.all(
    [join(root, APP_FOLDER), ...desks].map(async (path) => {
      const found = await lstat(join(path, SWITCHES)).catch(unlessMissing(null));
      return { path, at: found?.mtimeMs ?? 0 };
    }),
  );
  return dated.reduce((latest, desk) => (desk.at > latest.at ? desk : latest)).path;
}

async function copyDesk(from: string, to: string): Promise<void> {
  // A stranger's folder may hold links and pipes.
  const isPlain = async (path: string): Promise<boolean> => {
    const found = await lstat(path);
    return found.isFile() || found.isDirectory();
  };
  for (const name of KEPT) {
    await cp(join(from, name), join(to, name), { recursive: true, filter: isPlain }).catch(unlessMissing(undefined));
  }
}

function unlessMissing<T>(otherwise: T): (error: unknown) => T {
  return (error) => {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return otherwise;
    throw error;
  };
}
