/*
 * Reduces a parsed page's frontmatter to a flat record of strings or nulls. Sources and project
 * are checked here by their shape, so a malformed one becomes null by itself and the other fields
 * stand.
 */
import { ProjectId } from '@corvelane/protocol/model/work/projects';
import { pageAgentNotes, pageIcon, pageMemoryFields, type ParsedPage } from '@corvelane/storage/frontmatter-fields';

/** What other features read of a page's frontmatter without opening the file. */
export interface IndexedFields {
  icon: string | null;
  description: string | null;
  memoryType: string | null;
  originRunId: string | null;
  memorySources: string | null;
  agentNotes: string | null;
  projectId: string | null;
}

/**
 * One object shared by every page without frontmatter, so nobody may change it.
 */
export const NO_FIELDS: IndexedFields = {
  icon: null,
  description: null,
  memoryType: null,
  originRunId: null,
  memorySources: null,
  agentNotes: null,
  projectId: null,
};

/** A field of the wrong shape counts as absent: no frontmatter makes a page unfindable. */
export function indexedFields({ frontmatter, hasFrontmatter }: ParsedPage): IndexedFields {
  if (!hasFrontmatter) return NO_FIELDS;
  const { description, type, originRunId } = pageMemoryFields(frontmatter);
  const { sources, project } = frontmatter;
  return {
    icon: pageIcon(frontmatter),
    description,
    memoryType: type,
    originRunId,
    memorySources: isTextList(sources) ? JSON.stringify(sources) : null,
    agentNotes: pageAgentNotes(frontmatter),
    projectId: projectIdOf(project),
  };
}

/**
 * An empty list passes too, and gives "[]" instead of null.
 */
const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

function projectIdOf(project: unknown): string | null {
  // The type and null tests come first, because "in" throws on anything but an object.
  if (typeof project !== 'object' || project === null || !('id' in project)) return null;
  // A bad id makes safeParse answer without data instead of throwing.
  return ProjectId.safeParse(project.id).data ?? null;
}
