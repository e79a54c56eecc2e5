import { z } from '@corvelane/protocol';
import { jsonSchema, type JSONSchema7, type Schema } from 'ai';

/**
 * The schema as model providers take it. They read it by a newer draft, to which the usual form of a list with fixed
 * places is an error, so such a list is told by its length and the kind of its first item.
 */
export function plainSchema<Input extends z.ZodType>(input: Input): Schema<z.output<Input>> {
  const told = z.toJSONSchema(input, {
    target: 'draft-7',
    io: 'input',
    override({ jsonSchema: part }) {
      if (!Array.isArray(part.items)) return;
      part.items = part.items[0]!;
      delete part.additionalItems;
    },
  });
  return jsonSchema<z.output<Input>>(told as JSONSchema7, {
    validate(value) {
      const checked = input.safeParse(value);
      return checked.success ? { success: true, value: checked.data } : { success: false, error: checked.error };
    },
  });
}
