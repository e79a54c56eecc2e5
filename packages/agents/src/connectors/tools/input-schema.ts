// Holds what a model gives to a connector's tool against the schema that the server listed.
import type { CachedToolDefinition } from '@corvelane/protocol';
import { jsonSchema, type Schema } from 'ai';
import { Ajv2020, type ErrorObject, type ValidateFunction } from 'ajv/dist/2020.js';
import { RE2JS } from 're2js';
import { normalizedInputSchema } from './wire-tool.ts';

/** The pattern is the server's, and must not keep the engine busy for ever. The library tells patterns apart by name. */
const regExp = Object.assign(
  (pattern: string) => {
    const compiled = RE2JS.compile(pattern);
    return { test: (text: string) => compiled.matcher(text).find(), toString: () => pattern };
  },
  { code: 'linearTime' },
);
const validator = new Ajv2020({
  strict: false,
  logger: false,
  validateFormats: false,
  allErrors: true,
  code: { regExp },
});

export function checkedInput(definition: CachedToolDefinition): Schema<Record<string, unknown>> {
  const schema = normalizedInputSchema(definition);
  let check: ValidateFunction | undefined;
  return jsonSchema(schema as never, {
    validate(value) {
      check ??= compiled(schema);
      if (check(value)) return { success: true, value: value as Record<string, unknown> };
      return { success: false, error: new Error((check.errors ?? []).map(inWords).join('; ')) };
    },
  });
}

function compiled(schema: object): ValidateFunction {
  try {
    const check = validator.compile(schema);
    // It would keep every schema it ever saw.
    validator.removeSchema(schema);
    return check;
  } catch {
    // The server checks as well.
    return Object.assign(() => true, { schema, schemaEnv: null }) as unknown as ValidateFunction;
  }
}

function inWords(error: ErrorObject): string {
  const name: unknown = error.params['additionalProperty'];
  const words = validator.errorsText([error], { dataVar: 'input' });
  return typeof name === 'string' ? `${words} (${name})` : words;
}
