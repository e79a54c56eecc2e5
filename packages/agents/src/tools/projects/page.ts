// A project's folder page: its record stands in the frontmatter, its goal and what to read first in the body.
import { folderName, folderPagePath } from '@corvelane/protocol';
import { Project, ProjectRecord } from '@corvelane/protocol/model/work/projects';
import { normalizeYamlValue, readFrontmatter, reasonOf, updatePageFrontmatter } from '@corvelane/storage';
import { linkedPaths, linkTo } from './links.ts';

export type ProjectPage =
  | { readonly kind: 'none' }
  | { readonly kind: 'broken'; readonly error: string }
  | { readonly kind: 'ok'; readonly project: Project };

export function readProjectPage(folder: string, text: string): ProjectPage {
  let page: ReturnType<typeof readFrontmatter>;
  try {
    page = readFrontmatter(text);
  } catch (error) {
    const [sentence = ''] = reasonOf(error).split('\n');
    return { kind: 'broken', error: sentence.replace(/:$/, '.') };
  }
  const stored = normalizeYamlValue(page.data['project']);
  if (stored === undefined || stored === null) return { kind: 'none' };
  const record = ProjectRecord.safeParse(stored);
  if (record.success) {
    const place = { name: folderName(folder), folder };
    return { kind: 'ok', project: { ...record.data, ...place, ...splitBody(page.content) } };
  }
  const [issue] = record.error.issues;
  const where = ['project', ...(issue?.path ?? [])].join('.');
  return { kind: 'broken', error: `${folderPagePath(folder)}: ${where} ${issue?.message ?? 'does not match'}` };
}

const CONTEXT = /^\s*context:\s*/i;

/** A sentence of the goal may begin with that word, too. */
const listsContext = (line: string): boolean =>
  CONTEXT.test(line) && (linkedPaths(line).length > 0 || !line.replace(CONTEXT, ''));

export function splitBody(body: string): Pick<Project, 'goal' | 'context'> {
  const lines = body.split('\n');
  const at = lines.findIndex(listsContext);
  if (at < 0) return { goal: body.trim(), context: [] };
  return { goal: lines.toSpliced(at, 1).join('\n').trim(), context: linkedPaths(lines[at]!) };
}

export function renderBody(goal: string, context: readonly string[]): string {
  const line = `Context: ${context.map(linkTo).join(', ')}`.trim();
  // The first such line is the one that counts. Another within the goal stays part of it below that.
  const parts = goal.split('\n').some(listsContext) ? [line, goal.trim()] : [goal.trim(), context.length > 0 && line];
  return parts.filter(Boolean).join('\n\n');
}

/** The whole page anew; of the present one stays what else its frontmatter holds. */
export function writeProjectPage(present: string, project: Project): string {
  const page = patchProjectRecord(present, ProjectRecord.parse(project));
  const head = page.slice(0, page.length - readFrontmatter(page).content.length);
  return `${head}\n${renderBody(project.goal, project.context)}\n`;
}

/** Keeps the body as it is. */
export function patchProjectRecord(present: string, record: ProjectRecord): string {
  const fields = Object.keys(ProjectRecord.shape) as (keyof ProjectRecord)[];
  const given = fields.filter((field) => record[field] !== undefined && record[field] !== null);
  return updatePageFrontmatter(present, { project: Object.fromEntries(given.map((field) => [field, record[field]])) });
}
