import { isPagePath, type Persona, type SearchHit, type TaskStatus } from '@corvelane/protocol';
import { scheduleSentence } from '../app/schedules/schedule-sentence.ts';
import { FILE_KIND_ICONS, fileKindColor, type FileKind } from '../ui/format/files.ts';
import { lucideName } from '../ui/icons/icon-name.ts';

interface Shown {
  key: string;
  label: string;
  detail: string;
}

type PageResult = Shown & { kind: 'page'; page: SearchHit; icon: string; tint: string | undefined };
type AgentResult = Shown & { kind: 'agent'; persona: Persona };
type TaskResult = Shown & { kind: 'task'; task: TaskStatus };
export type Result = PageResult | AgentResult | TaskResult;

export type SearchTab = 'all' | Result['kind'];

export const SEARCH_TABS: readonly { id: SearchTab; label: string }[] = [
  { id: 'all', label: 'All' },
  { id: 'page', label: 'Pages' },
  { id: 'agent', label: 'Agents' },
  { id: 'task', label: 'Tasks' },
];

/** What each group shows while all are listed. */
const MOST_OF_EACH = 6;

export function pageResult(page: SearchHit, kind: FileKind | undefined): PageResult {
  const look = isPagePath(page.path)
    ? { icon: 'lucideFileText', tint: undefined }
    : { icon: lucideName(FILE_KIND_ICONS[kind ?? 'unknown'].icon), tint: fileKindColor(kind) };
  return { kind: 'page', key: `page:${page.path}`, label: page.title, detail: page.path, page, ...look };
}

export const agentResult = (persona: Persona): AgentResult => ({
  kind: 'agent',
  key: `agent:${persona.id}`,
  label: persona.name,
  detail: persona.role ?? 'Agent',
  persona,
});

export const taskResult = (task: TaskStatus, agentName: string): TaskResult => ({
  kind: 'task',
  key: `task:${task.id}`,
  label: task.name,
  detail: `${agentName} · ${scheduleSentence(task)}`,
  task,
});

interface ResultGroup {
  label: string;
  results: readonly Result[];
}

/** The results of one tab, below each other by kind. */
export const groupResults = (results: readonly Result[], tab: SearchTab): ResultGroup[] =>
  SEARCH_TABS.filter(({ id }) => id !== 'all' && (tab === 'all' || tab === id))
    .map(({ id, label }) => ({ label, results: results.filter(({ kind }) => kind === id) }))
    .map(({ label, results }) => ({ label, results: tab === 'all' ? results.slice(0, MOST_OF_EACH) : results }))
    .filter((group) => group.results.length);

const MOST_CHARACTERS = 4000;

/** The beginning of a page's text, without what stands above it. */
export const pageExcerpt = (markdown: string): string =>
  markdown.replace(/^---\r?\n(?:[^]*?\r?\n)?---(?:\r?\n|$)/, '').slice(0, MOST_CHARACTERS);

/** A snippet cut at the marks of the engine: every second part is what was searched for. */
export const snippetParts = (snippet: string): string[] => snippet.split(/«([^«»]*)»/);
