import { SKILL_FILE_NAME } from '@corvelane/protocol';

/** A skill that a source holds. */
export interface FoundSkill {
  readonly key: string;
  readonly name: string;
  readonly description: string;
  /** Within the skill's folder, its own page first. */
  readonly files: readonly string[];
  /** An installed skill has its key already. */
  readonly replaces: boolean;
}

export function ownPageFirst(files: readonly string[]): string[] {
  const others = files.filter((file) => file !== SKILL_FILE_NAME).toSorted();
  return files.length === others.length ? others : [SKILL_FILE_NAME, ...others];
}

/** A plain name is searched for; whatever has a slash or a colon is a place to look at. */
export const isSkillName = (source: string): boolean => !/[/:]/.test(source.trim());

/** A file as Markdown. Whatever is no page stands in a block of code, which no run of backticks in it can end. */
export function asMarkdown(file: string, text: string | null): string | null {
  if (text === null || file.endsWith('.md')) return text;
  const longest = Math.max(2, ...[...text.matchAll(/`+/g)].map(([run]) => run.length));
  const fence = '`'.repeat(longest + 1);
  const language = /\.([^./]*)$/.exec(file)?.[1] ?? '';
  return `${fence}${language}\n${text}\n${fence}`;
}

/** The file of the same skill that a link in one of its pages means. */
export function linkedFile(from: string, target: string, files: readonly string[]): string | null {
  try {
    const { pathname } = new URL(encodeURI(target), `skill:///${encodeURI(from)}`);
    const path = decodeURIComponent(pathname.replace(/^\/+/, ''));
    return files.includes(path) ? path : null;
  } catch {
    return null; // no address at all
  }
}
