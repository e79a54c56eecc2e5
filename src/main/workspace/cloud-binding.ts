import { existsSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { appFolder } from '@corvelane/core/workspace/app-folder';
import { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { record, z } from '@corvelane/protocol/util/schema';

const Binding = record({ id: WorkspaceId, name: z.string() });
type CloudBinding = z.infer<typeof Binding>;

/** The cloud workspace that a folder follows, read beside an engine that may be writing. Null for any other folder. */
export function cloudBindingOf(root: string): CloudBinding | null {
  const file = appFolder(root, 'replica.db');
  if (!existsSync(file)) return null;
  try {
    return readBinding(new DatabaseSync(file, { readOnly: true }));
  } catch {
    return null; // not bound, or not readable, which the engine deals with when the folder is opened
  }
}

function readBinding(db: DatabaseSync): CloudBinding {
  try {
    return Binding.parse(db.prepare('SELECT workspace_id AS id, name FROM binding').get());
  } finally {
    db.close();
  }
}
