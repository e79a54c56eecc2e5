import { FilePath, PagePath } from '../../model/paths/path-records.ts';
import { Actor } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { FailedPage } from '../shared-fields.ts';
import { Bytes, Filled, Texts } from './fields.ts';

/** On this computer, whose system a window cannot know: from "/", a drive or a network share. */
const AbsolutePath = z.string().regex(/^(?:\/|[a-z]:[\\/]|\\\\)/i, 'path must be absolute');

export const incomingFileMethods = {
  'attachment.write': method(
    record({ pagePath: PagePath, name: Filled, bytes: Bytes }),
    // The workspace path, and the link to it from the page.
    record({ relPath: z.string(), link: z.string() }),
  ),
  /** Copies files and folders that were dropped on the window; into the root when `into` is empty. */
  'files.import': method(
    record({ paths: z.array(AbsolutePath), into: z.literal('').or(FilePath), actor: Actor }),
    record({ imported: Texts, failed: z.array(FailedPage) }),
  ),
};
