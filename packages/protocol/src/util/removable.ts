import { z } from './schema.ts';

/** The form that a map takes in a record of changes, where null removes an entry. */
export const removable = <Key extends z.core.$ZodRecordKey, Value extends z.ZodType>(map: z.ZodRecord<Key, Value>) =>
  z.record(map.keyType, map.valueType.nullable()).optional();
