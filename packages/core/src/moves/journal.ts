import { hash } from 'node:crypto';
import { Actor, errorCode, REQUEST_FAILED_SENTENCE, RpcError, strictRecord, z } from '@corvelane/protocol';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { uuidV7 } from '@corvelane/protocol/util/uuid';
import { diskTroubleInWords, failedPageCode, FolderStore, parseJsonAs, syncFolder } from '@corvelane/storage';
import { APP_DIR, appFolder } from '../workspace/app-folder.ts';

const MOVES_FOLDER = 'moves';
const MOVES_DIR = `${APP_DIR}/${MOVES_FOLDER}`;

const PathPairs = z.array(z.tuple([z.string(), z.string()]));

/** What a move does, as far as the links in other pages depend on it. Pairs are old path and new. */
export const MovePlanRecord = strictRecord({
  version: z.literal(1),
  /** Pages and canvases. */
  moves: PathPairs,
  /** All files, those included. */
  fileMoves: PathPairs,
  /** All documents before the move, which old links are resolved against. */
  prePaths: z.array(z.string()),
  actor: Actor,
  /** Another device made the move and rewrites them. */
  links: z.literal('keep').optional(),
});
export type MovePlanRecord = z.infer<typeof MovePlanRecord>;

const LogLine = z.union([strictRecord({ begin: z.string(), hash: z.string() }), strictRecord({ done: z.string() })]);

/** How far the rewriting of a page came: done, or begun with the hash of the text that it was to get. */
type RewriteStep = 'done' | { hash: string };
export type RewriteProgress = ReadonlyMap<string, RewriteStep>;

interface PendingMove {
  id: string;
  plan: MovePlanRecord;
  progress: RewriteProgress;
}

/** Whether a page has its new links, told by its text when the application stopped between writing it and saying so. */
export function alreadyRewritten(step: RewriteStep | undefined, text: string): boolean {
  return step === 'done' || (step !== undefined && step.hash === hash('sha256', text));
}

/**
 * Notes each move before it begins and each page whose links it rewrote, so that the next start can finish what this one
 * could not. A plan has a log beside it for as long as it exists; without one, its finished pages would be rewritten
 * again.
 */
export class MovePlans {
  readonly #folder: FolderStore;
  readonly #writing = new Mutex();
  /** By move, the lines whose turn has not come. */
  readonly #waiting = new Map<string, { text: string; sync: boolean; written: Promise<void> }>();

  constructor(root: string) {
    this.#folder = new FolderStore(appFolder(root, MOVES_FOLDER));
  }

  /** Answers the new move's id. */
  write(plan: MovePlanRecord): Promise<string> {
    return noted(async () => {
      const id = uuidV7();
      await this.#folder.mkdirp('');
      await this.#folder.writeNew(`${id}.log`, '');
      await syncFolder(this.#folder.root);
      await this.#folder.writeAtomic(`${id}.json`, JSON.stringify(plan));
      return id;
    });
  }

  /** With `sync` the line is on disk before the page may be written. */
  async begin(id: string, path: string, text: string, sync: boolean): Promise<void> {
    await this.#append(id, { begin: path, hash: hash('sha256', text) }, sync);
  }

  async done(id: string, path: string): Promise<void> {
    await this.#append(id, { done: path }, false);
  }

  /** Never fails: the next start finds nothing left to do in the move, and removes it. */
  async finish(id: string): Promise<void> {
    await this.remove(id).catch((error: unknown) => {
      console.error(`${MOVES_DIR}/${id} could not be removed; the next start removes it`, error);
    });
  }

  async remove(id: string): Promise<void> {
    await this.#folder.delete(`${id}.json`);
    await this.#folder.delete(`${id}.log`);
  }

  /** The moves that were interrupted, oldest first. Only while none runs: one that does looks the same. */
  async list(): Promise<PendingMove[]> {
    const names = (await this.#folder.readDir()).filter(({ kind }) => kind === 'file').map(({ path }) => path);
    const idsOf = (extension: string): string[] =>
      names.filter((name) => name.endsWith(extension)).map((name) => name.slice(0, -extension.length));
    const planned = idsOf('.json').toSorted();
    const pending: PendingMove[] = [];
    for (const id of planned) {
      const plan = await this.read(id);
      if (plan) {
        await this.#dropCutLine(id);
        pending.push({ id, plan, progress: await this.progress(id) });
      } else {
        console.error(`${MOVES_DIR}/${id}.json could not be read; removed`);
        await this.remove(id);
      }
    }
    for (const id of idsOf('.log').filter((logged) => !planned.includes(logged))) {
      console.error(`${MOVES_DIR}/${id}.log has no move beside it; removed`);
      await this.#folder.delete(`${id}.log`);
    }
    return pending;
  }

  /** None when the plan cannot be used. */
  async read(id: string): Promise<MovePlanRecord | null> {
    const plan = parseJsonAs(await this.#folder.read(`${id}.json`), MovePlanRecord);
    return plan.ok ? plan.value : null;
  }

  async progress(id: string): Promise<RewriteProgress> {
    const steps = new Map<string, RewriteStep>();
    for (const text of (await this.#readLog(id)).split('\n')) {
      const line = parseJsonAs(text, LogLine);
      // The application may have stopped in the middle of a line.
      if (!line.ok) break;
      if ('done' in line.value) steps.set(line.value.done, 'done');
      else steps.set(line.value.begin, { hash: line.value.hash });
    }
    return steps;
  }

  async #readLog(id: string): Promise<string> {
    return this.#folder.read(`${id}.log`).catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return '';
      throw error;
    });
  }

  /** Lines that followed a half-written one could not be read again. */
  async #dropCutLine(id: string): Promise<void> {
    const log = await this.#readLog(id);
    const whole = log.slice(0, log.lastIndexOf('\n') + 1);
    if (whole !== log) await this.#folder.writeAtomic(`${id}.log`, whole);
  }

  /** Many pages are rewritten at a time: what they note while others' lines are being written is written together. */
  #append(id: string, line: z.infer<typeof LogLine>, sync: boolean): Promise<void> {
    const text = `${JSON.stringify(line)}\n`;
    const waiting = this.#waiting.get(id);
    if (waiting) {
      waiting.text += text;
      waiting.sync ||= sync;
      return waiting.written;
    }
    const lines = { text, sync };
    const written = this.#writing.run(async () => {
      this.#waiting.delete(id);
      await noted(() => this.#folder.append(`${id}.log`, lines.text, { sync: lines.sync }));
    });
    this.#waiting.set(id, Object.assign(lines, { written }));
    return written;
  }
}

async function noted<T>(note: () => Promise<T>): Promise<T> {
  try {
    return await note();
  } catch (error) {
    console.error(`a move could not be noted in ${MOVES_DIR}`, error);
    throw new RpcError(diskTroubleInWords(error) ?? REQUEST_FAILED_SENTENCE, failedPageCode(error));
  }
}
