import { z } from '../../util/schema.ts';

/** Why something waits for the person's decision. */
export const AttentionReason = z.enum([
  'binary_conflict',
  'permission_denied',
  'read_only',
  'refused',
  'file_in_use',
  'already_in_workspace',
]);
export type AttentionReason = z.infer<typeof AttentionReason>;
