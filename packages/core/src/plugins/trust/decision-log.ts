import { appendFile, mkdir, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Actor } from '@corvelane/protocol';
import type { PluginScope } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { Decision, DecisionRequest } from './broker.ts';

export interface DecisionRecord extends Omit<DecisionRequest, 'currentPage'> {
  readonly at: string;
  readonly driver: Actor;
  /** By which the decision was measured. */
  readonly scope?: PluginScope;
  /** Of a program that a plugin ships. */
  readonly outcome?: 'launched' | 'launch-failed';
  readonly binary?: string;
  readonly result: Decision;
}

const FILE = 'plugin-audit.v1.log';
const FULL_BYTES = 512 * 1024;
const FULL_FILES_KEPT = 4;
const WRITE_EVERY_MS = 1_000;
const RETRY_MS = 60_000;
const REPEAT_WINDOW_MS = 60_000;
/** As many decisions as are told on the error output when the file cannot take them. */
const MOST_TOLD = 100;

/** Keeps every decision in a file of this computer, and tells refusals on the error output. */
export class DecisionLog {
  readonly #file: string | null;
  readonly #timer: NodeJS.Timeout;
  readonly #windows = new Map<string, { openedAt: number; suppressed: number }>();
  #waiting: string[] = [];
  #writing = Promise.resolve();
  #retryAt = 0;

  /** Without a folder nothing is kept. */
  constructor(folder: string) {
    this.#file = folder ? join(folder, FILE) : null;
    this.#timer = setInterval(() => void this.flush(), WRITE_EVERY_MS).unref();
  }

  readonly record = (decision: DecisionRecord): void => {
    const { url } = decision;
    const noted = url === undefined ? decision : { ...decision, url: withoutSecrets(url) };
    if (this.#file !== null) this.#waiting.push(`${JSON.stringify(noted)}\n`);
    if (noted.result !== 'allow') this.#tell(noted);
  };

  /** Settles when all that was recorded before is in the file, or could not be written. */
  flush(): Promise<void> {
    return (this.#writing = this.#writing.then(() => this.#write()));
  }

  close(): Promise<void> {
    clearInterval(this.#timer);
    this.#retryAt = 0;
    return this.flush();
  }

  async #write(): Promise<void> {
    if (this.#file === null || this.#waiting.length === 0 || Date.now() < this.#retryAt) return;
    const lines = this.#waiting;
    this.#waiting = [];
    try {
      await makeRoom(this.#file);
      await appendFile(this.#file, lines.join(''));
    } catch (error) {
      this.#retryAt = Date.now() + RETRY_MS;
      console.warn(`[plugin-audit-file] ${lines.length} decisions could not be written to the log`, error);
      for (const line of lines.slice(-MOST_TOLD)) console.warn(`[plugin-audit] ${line.trimEnd()}`);
    }
  }

  /** A plugin may ask the same thing without end, so repeats are only counted for a while. */
  #tell(decision: DecisionRecord): void {
    const key = `${decision.pluginId} ${decision.capability} ${decision.result}`;
    const window = this.#windows.get(key);
    const now = Date.now();
    if (window && now - window.openedAt < REPEAT_WINDOW_MS) {
      window.suppressed += 1;
      return;
    }
    this.#windows.set(key, { openedAt: now, suppressed: 0 });
    const told = { ...decision, ...(window?.suppressed && { repeatsSuppressed: window.suppressed }) };
    console.warn(`[plugin-audit] ${JSON.stringify(told)}`);
  }
}

/** Keys and sign-ins often stand in the other parts of an address. */
function withoutSecrets(url: string): string {
  const address = URL.parse(url);
  return address ? address.protocol + '//' + address.host + address.pathname : 'not an address';
}

/** A full file takes a number, the newest the lowest, and the oldest goes. */
async function makeRoom(file: string): Promise<void> {
  const size = await stat(file).then(
    (found) => found.size,
    () => null,
  );
  if (size === null) await mkdir(join(file, '..'), { recursive: true });
  if (size === null || size < FULL_BYTES) return;
  const numbered = (number: number): string => (number === 0 ? file : `${file}.${number}`);
  for (let number = FULL_FILES_KEPT; number > 0; number -= 1) {
    // oxlint-disable-next-line no-await-in-loop -- each takes the name that the one before left
    await rename(numbered(number - 1), numbered(number)).catch((error: unknown) => {
      if (number === 1) throw error;
    });
  }
}
