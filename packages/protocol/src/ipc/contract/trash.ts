import { CloudTrashRestore } from '../../model/cloud/cloud-sync.ts';
import { TrashEntry } from '../../model/paths/tree.ts';
import { Actor, ResourceId } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing, Texts } from './fields.ts';

export const trashMethods = {
  'trash.list': method(Nothing, record({ entries: z.array(TrashEntry) })),
  /** Answers where the entry came back, which may be beside its old place. */
  'trash.restore': method(record({ id: z.string(), actor: Actor }), record({ path: z.string() })),
  'trash.restoreFromCloud': method(record({ id: ResourceId }), CloudTrashRestore),
  /** Removes the entries that the person was shown, and no others. */
  'trash.empty': method(record({ ids: Texts }), record({ removed: z.number() })),
};
