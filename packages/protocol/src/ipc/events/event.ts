import { record, z } from '../../util/schema.ts';

/** One kind of event, named by area and verb like the methods. */
export const event = <Type extends string, Shape extends z.ZodRawShape>(type: Type, fields: Shape) =>
  record({ type: z.literal(type), ...fields });
