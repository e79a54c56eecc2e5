// A project's definition of done. Its items are told apart by their text.
import { record, z } from '../../util/schema.ts';

/** What shows that an item is done. */
export const DoneEvidence = record({ text: z.string(), paths: z.array(z.string()) });
export type DoneEvidence = z.infer<typeof DoneEvidence>;

export const DoneBy = z.enum(['review', 'coordinator', 'person']);
export type DoneBy = z.infer<typeof DoneBy>;

export const DoneItem = record({
  text: z.string(),
  status: z.enum(['open', 'done']),
  evidence: DoneEvidence.optional(),
  by: DoneBy.optional(),
});
export type DoneItem = z.infer<typeof DoneItem>;

/** One edit by the person. */
export const DoneItemOp = z.discriminatedUnion('kind', [
  record({ kind: z.literal('add'), text: z.string().min(1) }),
  record({ kind: z.literal('remove'), text: z.string() }),
  record({ kind: z.literal('edit'), text: z.string(), newText: z.string().min(1) }),
  record({ kind: z.literal('tick'), text: z.string(), evidence: z.string().optional() }),
  record({ kind: z.literal('untick'), text: z.string() }),
]);
export type DoneItemOp = z.infer<typeof DoneItemOp>;
