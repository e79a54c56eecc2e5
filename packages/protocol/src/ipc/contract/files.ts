import { FolderNotes } from '../../model/pages/pages.ts';
import { FilePath } from '../../model/paths/path-records.ts';
import { Actor } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { MoveResult } from '../shared-fields.ts';
import { basedOn, Bytes, Filled, Nothing, proposal, recorded, runStamp, Texts } from './fields.ts';

const file = record({ path: Filled });
const pathByActor = record({ path: Filled, actor: Actor });
const move = record({ from: Filled, to: Filled, actor: Actor, ...proposal });
/** `kind` is the kind of file that the text was read from. */
const ExtractedText = record({ kind: z.string(), text: z.string(), truncated: z.boolean() });

export const fileMethods = {
  /** Where a path really leads, symbolic links followed; null when that is outside the workspace. */
  'file.place': method(file, record({ path: z.string().nullable() })),
  'file.extract': method(file, ExtractedText),
  /** The same for bytes from outside the workspace, read as the name's extension says. */
  'file.extractBytes': method(record({ name: Filled, bytes: Bytes }), ExtractedText),
  'file.read': method(file, record({ bytes: Bytes })),
  'file.write': method(
    record({
      path: Filled,
      content: z.string(),
      actor: Actor,
      ...proposal,
      /** Writes after the text that is there; a proposal grows the one that the same run already made. */
      append: z.boolean().default(false),
      basedOn,
      /** For a page: what its writer read, if others have typed since. Their words stay around the writer's changes. */
      knownText: z.string().optional(),
      /** Earlier runs of the conversation whose proposal an append may grow. */
      draftRuns: Texts.optional(),
    }),
    // The length of the written text in characters.
    record({ ...recorded, bytes: z.number() }),
  ),
  /** Only proposed unless said otherwise. */
  'file.proposeDelete': method(
    record({ path: Filled, actor: Actor, ...runStamp, propose: z.boolean().default(true) }),
    record({ ...recorded, inboundLinks: z.number() }),
  ),
  'file.rename': method(move, MoveResult.extend(recorded)),
  'file.trash': method(pathByActor, Nothing),
  /** Records no change, since bytes have no difference to show. */
  'file.writeBinary': method(record({ path: FilePath, bytes: Bytes, actor: Actor.optional() }), Nothing),
};

export const folderMethods = {
  /** A proposal needs an actor. */
  'folder.create': method(
    record({ path: Filled, actor: Actor.optional(), ...proposal }),
    record({ path: z.string(), ...recorded }),
  ),
  'folder.rename': method(move, MoveResult.extend({ movedPages: z.number(), ...recorded })),
  'folder.delete': method(pathByActor, record({ trashedPages: z.number() })),
  /** What agents must read before they write there: the notes of each folder on the way, the root's first. */
  'folder.agentNotes': method(record({ path: FilePath }), record({ notes: z.array(FolderNotes) })),
};
