import type { MemoryEntry } from '@corvelane/protocol';

export type RememberedLine = Pick<MemoryEntry, 'name' | 'type' | 'description'>;

/** What an agent remembers, as a list of pointers; an agent that may not write and remembers nothing has none. */
export function memoryBlock(entries: readonly RememberedLine[], mayWrite: boolean): string {
  if (entries.length === 0) return mayWrite ? NOTHING_YET : '';
  const lines = entries.map(({ name, type, description }) => `- ${name} (${type}): ${description || 'no description'}`);
  return [REMEMBERED, ...lines, ...(mayWrite ? [KEEP_TRUE] : [])].join('\n');
}

const NOTHING_YET = `## Memory
You remember nothing yet. Write down with \`write_memory\` what a later run
would need and could not work out again.`;

const REMEMBERED = `## Memory
You remember these from earlier runs. Each line is a description, not the
memory: read the entry with \`read_memory\` before you rely on it.`;

const KEEP_TRUE = `Keep this list true — write what a later run needs, and forget what has
gone stale.`;
