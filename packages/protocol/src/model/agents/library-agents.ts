import { record, z } from '../../util/schema.ts';

export const LIBRARY_SECTIONS = ['knowledge', 'research', 'writing', 'team', 'personal'] as const;
export const LibrarySection = z.enum(LIBRARY_SECTIONS);
export type LibrarySection = z.infer<typeof LibrarySection>;

/** An agent of the built-in library, and what adding it would create. */
export const LibraryAgent = record({
  slug: z.string(),
  name: z.string(),
  section: LibrarySection,
  role: z.string(),
  description: z.string(),
  icon: z.string(),
  color: z.string(),
  /** Absent for an agent that works only when asked. */
  schedule: z.string().optional(),
  scheduledRun: z.string().optional(),
  spaces: z.array(z.string()),
  web: z.boolean(),
  creates: z.array(record({ kind: z.enum(['folder', 'page']), path: z.string(), exists: z.boolean() })),
});
export type LibraryAgent = z.infer<typeof LibraryAgent>;
