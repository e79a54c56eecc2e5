// Judges values by one JSON Schema, in a thread that is ended when the schema makes that take too long.
import { parentPort } from 'node:worker_threads';
import { Ajv, type AnySchema, type ValidateFunction } from 'ajv';
import { RE2JS } from 're2js';

/** Patterns in a syntax whose matching time cannot explode. */
const pattern = Object.assign(
  (source: string) => {
    const compiled = RE2JS.compile(source);
    return { test: (text: string) => compiled.matcher(text).find(), toString: () => source };
  },
  { code: '' },
);

const ajv = new Ajv({ strict: false, logger: false, code: { regExp: pattern } });
let validate: ValidateFunction | undefined;

/** The first value is the schema, and the others are judged by it. */
function problemWith(value: unknown): string | null {
  try {
    if (validate)
      return validate(value) ? null : ajv.errorsText(validate.errors, { separator: '; ', dataVar: 'value' });
    validate = ajv.compile(value as AnySchema);
    return null;
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

const port = parentPort!;
port.on('message', (value: unknown) => port.postMessage(problemWith(value)));
port.postMessage(null);
