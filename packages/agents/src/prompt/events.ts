// What the model is told of the events that started a run.
import { isPageEvent, type EventKind, type FiredEvent } from '@corvelane/protocol/model/work/events';

const OPENING = {
  routine: 'This run was started by an event in your routine.',
  task: 'This run was started by an event for this task.',
  project: 'This turn was started by an event this project watches.',
} as const;

/**
 * Kinds that are missing here read as 'changed'.
 */
const PAGE_VERBS: Partial<Record<EventKind, string>> = {
  'page.created': 'created',
  'page.moved': 'moved',
  'page.deleted': 'deleted',
};

export function eventFraming(fired: readonly FiredEvent[], source: keyof typeof OPENING): string {
  // A page event without a path is not listed or counted, and its detail is not told either.
  const ofPages = fired.filter(({ event, path }) => isPageEvent(event) && path !== undefined);
  const details = fired.flatMap(({ event, detail }) => (isPageEvent(event) || !detail ? [] : [detail]));
  const pages = ofPages.length > 0 ? [countLine(ofPages), ...ofPages.map(pageLine)] : [];
  return [OPENING[source], ...pages, ...details].join('\n');
}

function countLine(events: readonly FiredEvent[]): string {
  // Cuts each path after its last slash: Plans/a.md gives Plans/, and a.md gives an empty string.
  // The folder is named only when all paths share one and it is not the root.
  const [folder, ...others] = new Set(events.map(({ path = '' }) => path.slice(0, path.lastIndexOf('/') + 1)));
  const place = folder && others.length === 0 ? ` in ${folder}` : '';
  return `${events.length} ${events.length === 1 ? 'file' : 'files'} changed${place}:`;
}

function pageLine({ event, path = '', actor }: FiredEvent): string {
  const verb = PAGE_VERBS[event] ?? 'changed';
  // An event without an actor is put down to the disk; an actor without a display name is shown by
  // id.
  return `- ${path} (${verb} ${actor ? `by ${actor.displayName ?? actor.id}` : 'on disk'})`;
}
