import { WorkspaceUsage } from '../../model/cloud/ai-usage.ts';
import {
  AttentionChoice,
  AttentionList,
  CloudActivityLog,
  CloudSyncStatus,
  ImportChoice,
  SyncSelection,
  UploadPreview,
} from '../../model/cloud/cloud-sync.ts';
import { SpendWindow } from '../../model/agents/spend.ts';
import { Instant, record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { byId, Filled, Nothing, Texts } from './fields.ts';

/** When each page was read, by the page's id in the cloud. */
const ReadMarks = z.record(z.string(), Instant);

export const cloudMethods = {
  'cloud.status': method(Nothing, CloudSyncStatus),
  /** Null while the folder follows no cloud workspace or nobody is signed in. */
  'cloud.usage': method(record({ window: SpendWindow }), WorkspaceUsage.nullable()),
  'cloud.preview': method(record({ workspaceId: z.string() }), UploadPreview),
  /** Answers after the first round of sync, as the other methods that start one do after theirs. */
  'cloud.connect': method(record({ workspaceId: z.string(), name: z.string() }), CloudSyncStatus),
  'cloud.sync': method(Nothing, CloudSyncStatus),
  'cloud.disconnect': method(Nothing, CloudSyncStatus),
  /** The cloud workspace was renamed. */
  'cloud.named': method(record({ name: Filled }), CloudSyncStatus),
  /** Whether the person may change nothing in the workspace; not known, and so false, while the cloud does not answer. */
  'cloud.mayOnlyRead': method(Nothing, record({ mayOnlyRead: z.boolean() })),
  /** Takes what the person read on other devices, and answers what was read on this one. */
  'cloud.readMarks': method(record({ marks: ReadMarks }), record({ changed: z.boolean(), here: ReadMarks })),
  'cloud.pause': method(Nothing, CloudSyncStatus),
  'cloud.resume': method(Nothing, CloudSyncStatus),
  'cloud.select': method(SyncSelection, CloudSyncStatus),
  /** The folders that this device could leave out. */
  'cloud.folders': method(Nothing, record({ folders: Texts })),
  'cloud.activity': method(Nothing, CloudActivityLog),
  'cloud.attention': method(Nothing, AttentionList),
  'cloud.attend': method(
    record({ id: z.string(), choice: AttentionChoice, name: z.string().optional() }),
    CloudSyncStatus,
  ),
  'cloud.candidateText': method(byId, record({ text: z.string() })),
};

/** The person's own folder, which follows their account. */
export const personalFolderMethods = {
  'personal.status': method(Nothing, CloudSyncStatus),
  'personal.preview': method(Nothing, UploadPreview),
  'personal.connect': method(record({ choices: z.array(ImportChoice) }), CloudSyncStatus),
};
