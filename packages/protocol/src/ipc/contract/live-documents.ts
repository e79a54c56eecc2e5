import { CanvasFile } from '../../model/canvas/canvas.ts';
import { PagePath } from '../../model/paths/path-records.ts';
import { record, z } from '../../util/schema.ts';
import { DocSeed } from '../doc-channel.ts';
import { method } from '../rpc.ts';
import { byId, Nothing, Texts } from './fields.ts';

export const liveDocumentMethods = {
  /** Opens the text that all editors of a page share; its updates then travel on the port under the handle. */
  'doc.open': method(
    record({ path: PagePath, seed: DocSeed.optional() }),
    record({ docId: z.string(), seeded: z.boolean() }),
  ),
  /** Answers when the text is in its file, or in the trash, whose entry it then names. */
  'doc.close': method(record({ docId: z.string() }), record({ trashed: z.string().optional() })),
  /** Joins a canvas's room under an id that the editor chose. */
  'canvas.open': method(record({ id: z.string(), path: z.string() }), Nothing),
  'canvas.reopen': method(byId, Nothing),
  'canvas.close': method(byId, Nothing),
  /** The images of a canvas, as the cloud keeps them for its other editors. */
  'canvas.saveFiles': method(
    record({ path: z.string(), files: z.array(CanvasFile) }),
    record({ saved: Texts, errored: Texts }),
  ),
  'canvas.loadFiles': method(
    record({ path: z.string(), fileIds: Texts }),
    record({ loaded: z.array(CanvasFile), errored: Texts }),
  ),
};
