import { record, z } from '../../util/schema.ts';

/** What a memory is about. */
export const MemoryType = z.enum(['user', 'feedback', 'project', 'reference']);
export type MemoryType = z.infer<typeof MemoryType>;

export const MemoryEntry = record({
  name: z.string(),
  path: z.string(),
  /** The one line that decides whether the memory is worth opening. */
  description: z.string(),
  /** A page that names none of the four types is listed as "project". */
  type: MemoryType,
  body: z.string(),
  /** Dates, as YYYY-MM-DD; `updated` is the file's own. */
  created: z.string().optional(),
  updated: z.string().optional(),
  originRunId: z.string().optional(),
  /** Folders that the writing run had read; a run that may not read them all does not see the memory. */
  sources: z.array(z.string()).optional(),
});
export type MemoryEntry = z.infer<typeof MemoryEntry>;

/** The agent's memory lives in the person's own folder, which is not there or may not be written. */
export const MemoryRefusal = z.enum(['no_personal_folder', 'personal_folder_read_only']);
export type MemoryRefusal = z.infer<typeof MemoryRefusal>;

export const MemoryList = record({
  memories: z.array(MemoryEntry),
  /** Where they were read from and new ones are written. */
  folder: z.string(),
  /** Present when nothing can be kept. */
  refusal: MemoryRefusal.optional(),
});
export type MemoryList = z.infer<typeof MemoryList>;
