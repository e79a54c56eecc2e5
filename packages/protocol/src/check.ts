// Shows how a record reads a JSON file: node packages/protocol/src/check.ts Checkpoint change.json
import { globSync, readFileSync } from 'node:fs';
import { firstIssueSentence } from './util/problem.ts';
import { ownEntry, z } from './util/schema.ts';

/**
 * Imports every non-test module under the three folders, so their top-level code runs too. If two
 * modules export a schema under one name, the file listed first by the glob wins.
 */
async function recordNamed(name: string): Promise<z.ZodType> {
  const files = globSync('{model,ipc,util}/**/*.ts', { cwd: import.meta.dirname, exclude: ['**/*.test.ts'] });
  const modules: Record<string, unknown>[] = await Promise.all(files.map((file) => import(`./${file}`)));
  // A module may export something else under the name, such as a function, so the search goes on
  // until it meets a zod schema.
  const schema = modules.map((module) => ownEntry(module, name)).find((value) => value instanceof z.ZodType);
  if (!schema) throw new Error(`there is no record of the name "${name}"`);
  return schema;
}

/**
 * Asks for the first issue before parsing, so a bad file ends in one sentence. What is printed is
 * the parsed value, with defaults filled in.
 */
function check(schema: z.ZodType, file: string): string {
  const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
  const problem = firstIssueSentence(schema, value);
  if (problem !== undefined) throw new Error(problem);
  return JSON.stringify(schema.parse(value), null, 2);
}

const [name, file] = process.argv.slice(2);
try {
  if (!name || !file) throw new Error('usage: check.ts <record> <file>');
  console.log(check(await recordNamed(name), file));
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
