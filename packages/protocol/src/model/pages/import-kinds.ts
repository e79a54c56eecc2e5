import { z } from '../../util/schema.ts';

/** The kinds of note collection that an import can read. */
export const ImportKind = z.enum(['obsidian', 'logseq', 'notion', 'markdown']);
export type ImportKind = z.infer<typeof ImportKind>;
