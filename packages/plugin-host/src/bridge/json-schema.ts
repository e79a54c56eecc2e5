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
    env: {},
    resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
  });
  const problemWith = async (given: Json): Promise<string | null> => {
    const answer = once(thread, 'message', { signal: AbortSignal.timeout(longestMs) });
    thread.postMessage(given);
    return answer.then(
      ([problem]) => problem as string | null,
      () => 'it is too complex to check',
    );
  };
  try {
    // Our own code takes as long as it must to load, and only then does the schema's time begin.
    await once(thread, 'message');
    const problem = await problemWith(schema);
    if (problem !== null) throw wrongType(`schema is not a valid JSON Schema: ${problem}`);
    return await work({ problemWith });
  } finally {
    await thread.terminate();
  }
}
