// Shows how a record reads a JSON file: node packages/protocol/src/check.ts Checkpoint change.json
import { readFileSync } from 'node:fs';
import * as protocol from './index.ts';

const { firstIssueSentence, ownEntry, z } = protocol;

function check(name: string, file: string): string {
  const schema = ownEntry<unknown>(protocol, name);
  if (!(schema instanceof z.ZodType)) throw new Error(`there is no record of the name "${name}"`);
  const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
  const problem = firstIssueSentence(schema, value);
  if (problem !== undefined) throw new Error(problem);
  return JSON.stringify(schema.parse(value), null, 2);
}

const [name, file] = process.argv.slice(2);
try {
  if (!name || !file) throw new Error('usage: check.ts <record> <file>');
  console.log(check(name, file));
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
