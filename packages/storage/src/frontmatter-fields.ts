/*
 * Turns page text into typed frontmatter and a body, and gives up as little as it can when the
 * block is faulty. A block that does not read as a mapping leaves the whole text as the body,
 * while a single field of the wrong type is merely dropped. The small readers at the end take the
 * result and answer null or an empty list for what is absent.
 */
import { PageFrontmatter } from '@corvelane/protocol/model/pages/pages';
import { isMapping, splitPage, readBlock } from './frontmatter.ts';
import type { Frontmatter } from './frontmatter-yaml.ts';

export interface ParsedPage {
  frontmatter: PageFrontmatter;
  body: string;
  /**
   * False for an empty block too, although its fences are then gone from the body.
   */
  hasFrontmatter: boolean;
}

/** A page as far as its frontmatter can be used. Never fails. */
export function parsePage(text: string): ParsedPage {
  const { matter, content } = splitPage(text);
  const data = matter ? readable(matter) : {};
  if (!data) return { frontmatter: {}, body: text, hasFrontmatter: false };
  for (const [key, value] of Object.entries(data)) {
    // The day is taken in UTC, so an offset can shift it: 2024-05-01T01:00:00+02:00 becomes
    // 2024-04-30.
    if (value instanceof Date) data[key] = value.toISOString().slice(0, 10);
  }
  const checked = PageFrontmatter.safeParse(data);
  return {
    frontmatter: checked.success ? checked.data : salvageFrontmatter(data),
    body: content,
    hasFrontmatter: Object.keys(data).length > 0,
  };
}

function readable(matter: string): Frontmatter | null {
  try {
    const value = readBlock(matter);
    return isMapping(value) ? value : null;
  } catch {
    return null;
  }
}

const TEXT_KEYS = ['icon', 'agentNotes', 'created', 'modified'] as const;

/** Drops the fields of the wrong type, so that one of them does not cost the others. */
function salvageFrontmatter(data: Frontmatter): PageFrontmatter {
  const { tags, ...kept } = data;
  // These deletions work on a copy, so a page with nothing but "icon: 5" still counts as having
  // frontmatter.
  for (const key of TEXT_KEYS) if (typeof kept[key] !== 'string') delete kept[key];
  const texts = Array.isArray(tags) ? { tags: tags.filter((tag) => typeof tag === 'string') } : {};
  return { ...kept, ...texts };
}

export const pageTags = (text: string): string[] => parsePage(text).frontmatter.tags ?? [];

/**
 * Salvaging does not check the memory fields, so a number can still arrive here.
 */
const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

interface PageMemoryFields {
  description: string | null;
  type: string | null;
  originRunId: string | null;
}

/** What tells an agent's memory page from others without opening it. */
export const pageMemoryFields = ({ description, type, originRunId }: PageFrontmatter): PageMemoryFields => ({
  description: textOrNull(description),
  type: textOrNull(type),
  originRunId: textOrNull(originRunId),
});

export const pageIcon = ({ icon }: PageFrontmatter): string | null => icon?.trim() || null;
export const pageAgentNotes = ({ agentNotes }: PageFrontmatter): string | null => agentNotes?.trim() || null;
