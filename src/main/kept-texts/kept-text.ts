import { strictRecord, z } from '@corvelane/protocol/util/schema';

/** One file of the folder in which the device keeps texts. */
export const KeptTextRecord = strictRecord({
  id: z.string().regex(/^[\w-]{1,100}$/),
  workspace: z.string().min(1),
  kind: z.enum(['page', 'form']),
  name: z.string().min(1),
  text: z.string(),
  base: z.string().optional(),
  document: z.string().optional(),
});
export type KeptTextRecord = z.infer<typeof KeptTextRecord>;
