import { EventKind, type EventSubscription, isPageEvent } from '@corvelane/protocol/model/work/events';

const PHRASES: Readonly<Record<EventKind, string>> = {
  'page.created': 'a page or file is created',
  'page.changed': 'a page or file is changed',
  'page.moved': 'a page or file is moved',
  'page.deleted': 'a page or file is deleted',
  'proposal.applied': 'a proposal is applied',
  'proposal.rejected': 'a proposal is rejected',
  'task.finished': 'a task finishes',
  'project.finished': 'a project finishes',
  'run.failed': 'a run fails',
};

export const upperFirst = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** In the order in which a person chooses among them. */
export const TRIGGER_EVENT_LABELS = Object.fromEntries(
  EventKind.options.map((event) => [event, upperFirst(PHRASES[event])]),
) as Readonly<Record<EventKind, string>>;

/** "When a page or file is changed in Notes/Ideas tagged urgent". */
export function triggerSentence({ event, in: folder, tag }: EventSubscription): string {
  const sentence = `When ${PHRASES[event]}`;
  if (!isPageEvent(event)) return sentence;
  const place = folder ? ` ${event === 'page.moved' ? 'into' : 'in'} ${folder}` : '';
  return sentence + place + (tag ? ` tagged ${tag}` : '');
}

/** Null where nothing triggers. */
export function triggersSentence(
  triggers: readonly EventSubscription[] = [],
  { lowercaseFirst = false } = {},
): string | null {
  if (triggers.length === 0) return null;
  const sentences = triggers.map(triggerSentence);
  return (lowercaseFirst ? sentences.map((text) => text.charAt(0).toLowerCase() + text.slice(1)) : sentences).join(
    ', ',
  );
}

export const sameTrigger = (a: EventSubscription, b: EventSubscription): boolean =>
  a.event === b.event && a.in === b.in && a.tag === b.tag;
