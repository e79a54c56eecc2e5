import {
  type AgentRun,
  type Checkpoint,
  documentBasename,
  type Occurrence,
  type PendingAction,
  type PendingQuestion,
  type Persona,
  type ProjectSummary,
  type TaskStatus,
} from '@corvelane/protocol';
import type { Registration } from '@corvelane/protocol/model/cloud/cloud-registrations';
import { pausedByPerson } from '@corvelane/protocol/model/cloud/registration-pauses';
import type { Answer } from '../../app/engine/contract.ts';
import { agentDisplayName, personaById } from '../../ui/agents/agent-identity.ts';
import { type OccurrenceCard, taskLanes } from './lanes.ts';
import { latestRunPerThread, newestFirst } from './latest-runs.ts';

export type WaitingThread = Answer<'action.waiting'>['waiting'][number];
type Conversation = Pick<WaitingThread, 'threadId' | 'agentId' | 'title'>;

/** What the person deals with as one matter. */
export type InboxSource =
  | ({ kind: 'conversation' } & Conversation)
  | { kind: 'agent'; agentId: string; title: string }
  | { kind: 'task'; taskId: string; title: string }
  | { kind: 'project'; projectId: string; title: string };

export type InboxItem = { id: string } & (
  | { kind: 'question'; thread: WaitingThread; question: PendingQuestion }
  | { kind: 'handoff'; thread: WaitingThread; action: PendingAction }
  | { kind: 'run'; run: AgentRun; thread: Conversation }
  | { kind: 'paused'; registration: Registration; name: string; agentId: string | null }
  | { kind: 'change'; checkpoint: Checkpoint }
  | { kind: 'taskTurn'; card: OccurrenceCard }
);
export type ItemOf<Kind extends InboxItem['kind']> = Extract<InboxItem, { kind: Kind }>;

export interface InboxGroup {
  key: string;
  source: InboxSource;
  /** Of its newest item. */
  latestAt: string;
  /** Oldest first. */
  items: readonly InboxItem[];
}

interface InboxState {
  waiting: readonly WaitingThread[];
  runs: readonly AgentRun[];
  threadTitles: ReadonlyMap<string, string>;
  registrations: readonly Registration[];
  personas: readonly Persona[];
  tasks: readonly TaskStatus[];
  /** Proposed changes. */
  pending: readonly Checkpoint[];
  occurrences: readonly Occurrence[];
  projects: readonly Pick<ProjectSummary, 'id' | 'name' | 'threadIds'>[];
  now: number;
}

interface Entry {
  source: InboxSource;
  at: string;
  item: InboxItem;
}

/** Everything that waits for the person, by where it comes from. */
export function inboxGroups(state: InboxState): InboxGroup[] {
  const entries = [
    ...waitingEntries(state),
    ...runEntries(state),
    ...pausedEntries(state),
    ...changeEntries(state),
    ...taskEntries(state),
  ];
  const projectOf = new Map(
    state.projects.flatMap(({ id, name, threadIds }) =>
      threadIds.map((thread) => [thread, { kind: 'project', projectId: id, title: name } as const]),
    ),
  );
  const groups = Map.groupBy(
    entries.map((entry) => ({
      ...entry,
      source: (entry.source.kind === 'conversation' && projectOf.get(entry.source.threadId)) || entry.source,
    })),
    ({ source }) => keyOf(source),
  );
  return newestFirst(
    Array.from(groups, ([key, members]): InboxGroup => {
      const inOrder = members.toSorted((a, b) => timeOf(a.at) - timeOf(b.at));
      return { key, source: members[0]!.source, latestAt: inOrder.at(-1)!.at, items: inOrder.map(({ item }) => item) };
    }),
    ({ latestAt }) => timeOf(latestAt),
  );
}

const timeOf = (at: string): number => Date.parse(at) || 0;

function keyOf(source: InboxSource): string {
  switch (source.kind) {
    case 'conversation':
      return `conversation:${source.threadId}`;
    case 'agent':
      return `agent:${source.agentId}`;
    case 'task':
      return `task:${source.taskId}`;
    case 'project':
      return `project:${source.projectId}`;
  }
}

const conversation = ({ threadId, agentId, title }: Conversation): InboxSource => ({
  kind: 'conversation',
  threadId,
  agentId,
  title,
});

function waitingEntries({ waiting }: InboxState): Entry[] {
  const entryOf = (thread: WaitingThread, item: InboxItem): Entry => ({
    source: conversation(thread),
    at: thread.updatedAt,
    item,
  });
  return [
    ...waiting.flatMap((thread) =>
      thread.questions.map((question) =>
        entryOf(thread, { id: `question:${question.id}`, kind: 'question', thread, question }),
      ),
    ),
    ...waiting.flatMap((thread) =>
      thread.pending.map((action) => entryOf(thread, { id: `handoff:${action.id}`, kind: 'handoff', thread, action })),
    ),
  ];
}

/** Somebody else takes note of how these end. A task's run that is done over names no task, but still has its trigger. */
const FOLLOWED: readonly AgentRun['trigger'][] = ['report', 'subagent', 'project', 'task'];

function runEntries({ runs, threadTitles }: InboxState): Entry[] {
  const own = runs.filter(({ trigger, taskId }) => !FOLLOWED.includes(trigger) && !taskId);
  return [...latestRunPerThread(own).values()]
    .filter(({ status, dismissedAt }) => (status === 'stopped' || status === 'failed') && !dismissedAt)
    .map((run) => {
      const { threadId, agentId, endedAt, startedAt } = run;
      const thread = { threadId, agentId, title: threadTitles.get(threadId) ?? run.title };
      return {
        source: conversation(thread),
        at: endedAt ?? startedAt,
        item: { id: `run:${run.id}`, kind: 'run', run, thread },
      };
    });
}

function pausedEntries({ registrations, personas, tasks }: InboxState): Entry[] {
  return registrations
    .filter((registration) => registration.status === 'paused' && !pausedByPerson(registration))
    .flatMap((registration): Entry[] => {
      const { id, kind, subjectId, updatedAt: at } = registration;
      const item = { id: `paused:${id}`, kind: 'paused', registration } as const;
      if (kind === 'routine') {
        const agent = personaById(personas, subjectId);
        if (!agent) return [];
        const source = { kind: 'agent', agentId: agent.id, title: agent.name } as const;
        return [{ source, at, item: { ...item, name: agent.name, agentId: agent.id } }];
      }
      const task = tasks.find((candidate) => candidate.id === subjectId);
      if (!task) return [];
      const source = { kind: 'task', taskId: task.id, title: task.name } as const;
      return [{ source, at, item: { ...item, name: task.name, agentId: task.agent ?? null } }];
    });
}

function changeEntries({ pending, waiting, threadTitles }: InboxState): Entry[] {
  return pending.map((checkpoint) => {
    const { id, threadId, actor, pagePath, endedAt: at } = checkpoint;
    const item = { id: `change:${id}`, kind: 'change', checkpoint } as const;
    if (!threadId) {
      const title = agentDisplayName(actor.displayName, actor.id);
      return { source: { kind: 'agent', agentId: actor.id, title }, at, item };
    }
    const thread = waiting.find((candidate) => candidate.threadId === threadId);
    const title = thread?.title ?? threadTitles.get(threadId) ?? documentBasename(pagePath);
    return { source: conversation({ threadId, agentId: thread?.agentId ?? actor.id, title }), at, item };
  });
}

/** A step that waits on a question is there already, by that question. */
function taskEntries({ tasks, occurrences, now }: InboxState): Entry[] {
  return taskLanes(tasks, occurrences, now)
    .yourTurn.filter(({ step }) => step?.state !== 'question')
    .map((card) => ({
      source: { kind: 'task', taskId: card.task.id, title: card.task.name },
      at: card.occurrence.startedAt,
      item: { id: `taskTurn:${card.occurrence.id}`, kind: 'taskTurn', card },
    }));
}
