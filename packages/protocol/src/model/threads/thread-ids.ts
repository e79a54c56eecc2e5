// The ids that name a thread's folder and the files in it.
import { z } from '../../util/schema.ts';
import { SAFE_ID } from '../vocabulary.ts';

/** Names an attached file of a thread: a safe id with at most one short extension. */
export const FILE_ID = /^[A-Za-z0-9_-]+(?:\.[A-Za-z0-9]{1,12})?$/;

export const ThreadId = z.string().regex(SAFE_ID, 'must be letters, digits, dashes and underscores');
export type ThreadId = z.infer<typeof ThreadId>;

export const ThreadFileId = z.string().regex(FILE_ID, 'must be the id of an attached file');
export type ThreadFileId = z.infer<typeof ThreadFileId>;

/** Holds a folder for each thread, named by its id; relative to the workspace's root. */
export const THREADS_DIR = '.corvelane/threads';
