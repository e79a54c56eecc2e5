import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { Json } from '../marshal.ts';
import { wrongType } from './arguments.ts';

const LONGEST_MS = 5000;
const MOST_MEMORY_MB = 256;

export interface JsonSchema {
  /** What is wrong with the value, or null. */
  problemWith: (value: Json) => Promise<string | null>;
}

const TOO_COMPLEX = 'it is too complex to check';

/** Lets the work judge values by a schema that plugin code wrote. */
export async function withJsonSchema<T>(
  schema: Json,
  work: (schema: JsonSchema) => Promise<T>,
  longestMs = LONGEST_MS,
): Promise<T> {
  let thread = new SchemaThread(longestMs);
  try {
    const problem = await thread.answerTo(schema);
    if (problem !== null) throw wrongType(`schema is not a valid JSON Schema: ${problem}`);
    return await work({
      async problemWith(value) {
        if (thread.hasEnded) {
          thread = new SchemaThread(longestMs);
          await thread.answerTo(schema);
        }
        return thread.answerTo(value);
      },
    });
  } finally {
    await thread.end();
  }
}

class SchemaThread {
  readonly #longestMs: number;
  readonly #thread = new Worker(new URL('./json-schema-thread.ts', import.meta.url), {
    env: {},
    resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
  });
  readonly #loaded = once(this.#thread, 'message');
  hasEnded = false;

  constructor(longestMs: number) {
    this.#longestMs = longestMs;
  }

  /** A thread that does not answer is ended: its answer would be taken for that to the next question. */
  async answerTo(value: Json): Promise<string | null> {
    // Our own code takes as long as it must to load, and only then does the schema's time begin.
    await this.#loaded;
    try {
      const answer = once(this.#thread, 'message', { signal: AbortSignal.timeout(this.#longestMs) });
      this.#thread.postMessage(value);
      return ((await answer) as [string | null])[0];
    } catch {
      await this.end();
      return TOO_COMPLEX;
    }
  }

  async end(): Promise<void> {
    this.hasEnded = true;
    await this.#thread.terminate();
  }
}
