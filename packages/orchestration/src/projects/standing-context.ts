/*
 * Turns what is known of a project into one Markdown text for the agents that work on it.
 * `standingContext` reads nothing itself: the caller gathers a `Standing`, small helpers turn its
 * lists into lines, and the parts are joined with blank lines between them. Some parts vanish when
 * they are empty, while others stay with a placeholder. The budget closes the text and tells the
 * agent how near the project is to its guard.
 */
import type { ProjectFileEntry } from '@corvelane/agents/tools/projects/store';
import type { DoneItem, Project, ProjectRole, ProjectThread } from '@corvelane/protocol';
import type { Budget } from './limits.ts';

export interface Standing {
  readonly role: ProjectRole;
  readonly project: Pick<Project, 'name' | 'folder' | 'goal' | 'context'>;
  readonly items: readonly DoneItem[];
  readonly inventory: readonly ProjectFileEntry[];
  readonly notes: readonly ProjectFileEntry[];
  /** The newest first. */
  readonly threads: readonly Pick<ProjectThread, 'threadId' | 'title' | 'agentName' | 'state' | 'result'>[];
  readonly budget: Budget;
  /** What the person said since the last thread started. */
  readonly saidSince?: readonly string[];
}

/**
 * Where the project stands. Everybody who works for it is told at each turn, since of a long conversation a coordinator
 * sees only the newest part.
 */
export function standingContext(standing: Standing): string {
  const { role, project, items, inventory, notes, threads, budget, saidSince = [] } = standing;
  const { name, folder, goal, context } = project;
  // Parts that do not apply come out as an empty string or false and are filtered out before the
  // join, so they leave no gap. A reviewer is not shown the other threads at all, whereas other
  // roles read '(none yet)' if there are none.
  return [
    `## This project: ${name}`,
    `Folder: ${folder}`,
    goal && `### Goal\n${goal}`,
    context.length > 0 && ['### Context to read first', ...context.map((path) => `- ${path}`)].join('\n'),
    section('### Definition of done', items.flatMap(itemLines), '(nothing yet)'),
    section('### Notes', fileLines(notes), '(empty)'),
    section('### Files in the folder', fileLines(inventory), '(empty)'),
    role !== 'review' && section('### Threads', threads.map(threadLine), '(none yet)'),
    saidSince.length > 0 &&
      `### What the person said since the last thread started\n${saidSince.map((text) => `> ${text}`).join('\n\n')}`,
    `### Budget\n${budgetLine(budget)}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

const section = (heading: string, lines: readonly string[], empty: string): string =>
  [heading, ...(lines.length > 0 ? lines : [empty])].join('\n');

/**
 * Evidence is shown whatever the status of the item, and its paths are added only if there are
 * some.
 */
function itemLines({ text, status, evidence }: DoneItem): string[] {
  const paths = evidence?.paths.length ? ` (${evidence.paths.join(', ')})` : '';
  return [
    `- [${status === 'done' ? 'x' : ' '}] ${text}`,
    ...(evidence ? [`  shown by: ${evidence.text}${paths}`] : []),
  ];
}

/** A folder that was there long before may hold more than any model can take in. */
const MOST_FILES = 500;

function fileLines(files: readonly ProjectFileEntry[]): string[] {
  // The times are compared as strings, which works for ISO times of one format. A file without a
  // time counts as the oldest and is the first to be left out.
  const newest = files.toSorted((a, b) => ((a.modifiedAt ?? '') < (b.modifiedAt ?? '') ? 1 : -1));
  // The sorted copy only decides which files are shown; the lines keep the order of the input. The
  // set holds the same objects as `files`, so the filter can look them up by identity.
  const shown = files.length > MOST_FILES ? new Set(newest.slice(0, MOST_FILES)) : new Set(files);
  const lines = files
    .filter((file) => shown.has(file))
    .map(({ path, modifiedAt }) => `- ${path}${modifiedAt === undefined ? '' : ` (modified ${modifiedAt})`}`);
  // With 2000 files, 500 are shown and the last line speaks of the other 1500.
  const rest = files.length - shown.size;
  return rest > 0 ? [...lines, `(and ${rest} that changed longer ago)`] : lines;
}

const threadLine = ({ title, agentName, state, threadId, result }: Standing['threads'][number]): string =>
  `- ${title} (${agentName}, ${state}, id ${threadId})${result ? ` — ${result}` : ''}`;

function budgetLine({ spendUsd, capUsd, threadsSinceTick, stuckThreads }: Budget): string {
  const count = `${threadsSinceTick} thread${threadsSinceTick === 1 ? '' : 's'}`;
  const line = `Spent $${spendUsd.toFixed(2)} of $${capUsd.toFixed(2)} this month. ${count} finished since anything was ticked.`;
  if (threadsSinceTick >= stuckThreads) {
    return `${line} The guard of ${stuckThreads} is reached: no new thread starts until the person speaks.`;
  }
  // With a guard of 3, counts of 0 and 1 return here, 2 goes on to the warning, and 3 was caught
  // above.
  if (threadsSinceTick < stuckThreads - 1) return line;
  return `${line} One more thread without a tick reaches the guard of ${stuckThreads}: ask the person before starting another.`;
}
