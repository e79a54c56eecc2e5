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

/** Lets the work judge values by a schema that plugin code wrote. */
export async function withJsonSchema<T>(
  schema: Json,
  work: (schema: JsonSchema) => Promise<T>,
  longestMs = LONGEST_MS,
): Promise<T> {
  const thread = new Worker(new URL('./json-schema-thread.ts', import.meta.url), {
    workerData: schema,
    env: {},
    resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
  });
  const answer = async (): Promise<string | null> => {
    try {
      const [problem] = (await once(thread, 'message', { signal: AbortSignal.timeout(longestMs) })) as [string | null];
      return problem;
    } catch {
      return 'it is too complex to check';
    }
  };
  try {
    const problem = await answer();
    if (problem !== null) throw wrongType(`schema is not a valid JSON Schema: ${problem}`);
    return await work({
      problemWith: (value) => {
        const judged = answer();
        thread.postMessage(value);
        return judged;
      },
    });
  } finally {
    await thread.terminate();
  }
}
