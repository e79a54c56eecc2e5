import {
  type AgentRun,
  type Checkpoint,
  isCloudActor,
  isMemoryPath,
  type Persona,
  type ProjectThreadState,
} from '@corvelane/protocol';
import { beginsCanvasCheckpointBody } from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import { counted } from '../ui/format/counted.ts';
import { agentDisplayName, agentIdentity, type AgentIdentity, personaById } from '../ui/agents/agent-identity.ts';
import { chatTitle } from '../ui/format/chat-title.ts';
import { latestRunPerThread, newestFirst } from '../parts/work/latest-runs.ts';
import { stateOfRun } from './today.ts';

type FeedFace =
  | { kind: 'agent'; agent: AgentIdentity }
  | { kind: 'person'; initial: string }
  | { kind: 'outside' }
  | { kind: 'cloud' }
  | { kind: 'template' };

export type FeedRow = { id: string; at: string; face: FeedFace; actor: string; verb: string } & (
  | { kind: 'run'; subject: string; changes: string; threadId: string; agentId: string }
  | { kind: 'page'; path: string }
  | { kind: 'install'; subject: string; path: string }
);

interface Activity {
  runs: readonly AgentRun[];
  checkpoints: readonly Checkpoint[];
  threadTitles: ReadonlyMap<string, string>;
  waitingThreads: ReadonlySet<string>;
  personas: readonly Persona[];
}

const SHOWN = 10;

const VERBS: Readonly<Record<ProjectThreadState, string>> = {
  working: 'started',
  waiting: 'asked you about',
  done: 'finished',
  failed: 'failed',
  stopped: 'stopped',
};

/** What agents and people did last. What a run changed is told with the run. */
export function activityFeed(activity: Activity): FeedRow[] {
  const { runs, checkpoints, personas } = activity;
  const known = new Set(runs.map(({ id }) => id));
  const byPlace = Map.groupBy(checkpoints, ({ actor, runId, intent, pagePath }) => {
    // The app itself moves it, when the workspace begins to follow the cloud or stops.
    if (intent === 'move' && isMemoryPath(pagePath)) return 'untold';
    if (actor.kind === 'system' && actor.id.startsWith('template:')) return 'install';
    return runId !== undefined && known.has(runId) ? 'run' : 'page';
  });
  const installs = Map.groupBy(byPlace.get('install') ?? [], ({ actor }) => actor.id);
  const changes = Map.groupBy(byPlace.get('run') ?? [], ({ runId }) => runId);
  const latest = latestRunPerThread(runs);
  const rows = [
    ...(byPlace.get('page') ?? []).map((checkpoint) => pageRow(checkpoint, personas)),
    ...runs.map((run) =>
      runRow(run, changes.get(run.id) ?? [], stateOfRun(run, latest, activity.waitingThreads), activity),
    ),
    ...Array.from(installs.values(), installRow),
  ];
  return newestFirst(rows, ({ at }) => Date.parse(at)).slice(0, SHOWN);
}

function runRow(
  { id, agentId, threadId, title, startedAt, endedAt }: AgentRun,
  made: readonly Checkpoint[],
  state: ProjectThreadState,
  { personas, threadTitles }: Activity,
): FeedRow {
  const edited = pathsOf(made.filter(({ status }) => status === 'applied'));
  const proposed = made.filter(({ status }) => status === 'pending').length;
  return {
    kind: 'run',
    id: `run:${id}`,
    at: endedAt ?? startedAt,
    face: { kind: 'agent', agent: agentIdentity(agentId, personas) },
    actor: agentDisplayName(personaById(personas, agentId)?.name, agentId),
    verb: VERBS[state],
    subject: chatTitle(title || threadTitles.get(threadId)),
    changes:
      (edited ? `, edited ${counted(edited, 'page')}` : '') +
      (proposed ? `, proposed ${counted(proposed, 'change')}` : ''),
    threadId,
    agentId,
  };
}

function pageRow(checkpoint: Checkpoint, personas: readonly Persona[]): FeedRow {
  const { id, actor, pagePath, endedAt } = checkpoint;
  const name = actor.displayName ?? actor.id;
  const row = { kind: 'page', id: `page:${id}`, at: endedAt, verb: verbOf(checkpoint), path: pagePath } as const;
  if (actor.kind === 'agent') {
    return { ...row, face: { kind: 'agent', agent: agentIdentity(actor.id, personas, name) }, actor: name };
  }
  if (actor.kind === 'external') return { ...row, face: { kind: 'outside' }, actor: 'Outside the app' };
  if (isCloudActor(actor)) return { ...row, face: { kind: 'cloud' }, actor: name };
  const initial = name.trim().match(/^./u)?.[0].toUpperCase() ?? '?';
  return { ...row, face: { kind: 'person', initial }, actor: name };
}

function verbOf({ status, intent, before, after }: Checkpoint): string {
  if (status === 'pending') return 'proposed a change to';
  if (status === 'rejected' || status === 'withdrawn') return 'proposed a change you rejected on';
  if (intent === 'move') return 'moved';
  if (intent === 'create_folder') return 'created';
  if (beginsCanvasCheckpointBody(after)) return 'edited';
  if (after === '') return 'deleted';
  return before === '' ? 'created' : 'edited';
}

function installRow(pages: readonly Checkpoint[]): FeedRow {
  const newest = newestFirst(pages, ({ endedAt }) => Date.parse(endedAt))[0]!;
  const { actor, endedAt, pagePath } = newest;
  return {
    kind: 'install',
    id: `install:${actor.id}`,
    at: endedAt,
    face: { kind: 'template' },
    actor: actor.displayName ?? actor.id,
    verb: 'installed',
    subject: counted(pathsOf(pages), 'page'),
    path: pagePath,
  };
}

const pathsOf = (checkpoints: readonly Checkpoint[]): number =>
  new Set(checkpoints.map(({ pagePath }) => pagePath)).size;
