// How agents change a canvas: by operations that name elements by id. The scene package applies them.
import { record, strictRecord, z } from '../../util/schema.ts';
import { canvasElementFieldsSchema, canvasImageInputSchema } from './canvas-elements.ts';
import { CanvasFile } from './canvas.ts';

export const canvasOpSchema = z.discriminatedUnion('op', [
  record({ op: z.literal('add'), element: canvasElementFieldsSchema }),
  record({
    op: z.literal('update'),
    id: z.string(),
    // Null is real content of several fields, so taking a field off an element needs a word of its own.
    props: strictRecord({
      set: z.record(z.string(), z.unknown()).optional(),
      unset: z.array(z.string()).optional(),
    }),
  }),
  record({ op: z.literal('delete'), id: z.string() }),
  record({
    op: z.literal('addImage'),
    fileId: z.string().min(1),
    file: CanvasFile,
    element: canvasImageInputSchema,
  }),
]);
export type CanvasOp = z.infer<typeof canvasOpSchema>;
