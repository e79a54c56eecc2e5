// Judges values by one JSON Schema, in a thread that is ended when the schema makes that take too long.
import { parentPort, workerData } from 'node:worker_threads';
import { Ajv } from 'ajv';
import { RE2JS } from 're2js';

/** Patterns in a syntax whose matching time cannot explode. */
const pattern = Object.assign(
  (source: string) => {
    const compiled = RE2JS.compile(source);
    return { test: (text: string) => compiled.matcher(text).find(), toString: () => source };
  },
  { code: '' },
);

const port = parentPort!;
try {
  const ajv = new Ajv({ strict: false, logger: false, code: { regExp: pattern } });
  const validate = ajv.compile(workerData);
  port.on('message', (value: unknown) => {
    try {
      port.postMessage(validate(value) ? null : ajv.errorsText(validate.errors, { separator: '; ', dataVar: 'value' }));
    } catch (error) {
      port.postMessage(error instanceof Error ? error.message : String(error));
    }
  });
  port.postMessage(null);
} catch (error) {
  port.postMessage(error instanceof Error ? error.message : String(error));
}
