import { ImportKind } from '../../model/pages/import-kinds.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing, Texts } from './fields.ts';

export const importMethods = {
  'import.detect': method(record({ path: z.string() }), record({ kind: ImportKind })),
  'import.run': method(
    record({
      /** A folder on this computer. */
      path: z.string(),
      kind: ImportKind,
      /** A workspace folder. */
      destination: z.string().optional(),
      dryRun: z.boolean().optional(),
    }),
    record({
      pages: z.number(),
      assets: z.number(),
      /** What was there already, and so was left alone. */
      skipped: Texts,
      errors: z.array(record({ path: z.string(), message: z.string() })),
      cancelled: z.boolean(),
      total: z.number(),
    }),
  ),
  'import.cancel': method(Nothing, Nothing),
};
