// Runs of agents in the cloud: they work on the conversation as the cloud holds it, whether anybody follows or not.
import { RunId, type IssueRunRequest } from '@corvelane/protocol/model/cloud/cloud-runs';
import type { AgentRun, RunTrigger } from '@corvelane/protocol/model/threads/runs';
import type { Actor } from '@corvelane/protocol/model/vocabulary';
import { randomId } from '@corvelane/protocol/util/random-id';
import { refuse } from './refusal.ts';
import { perform, type RunStep } from './run-script.ts';
import { RunStream } from './run-stream.ts';
import type { Cloud, Person, Workspace } from './state.ts';
import { append, writeRun, type LiveThread, type Thread } from './threads.ts';

export interface CloudRun {
  readonly id: RunId;
  readonly person: Person;
  readonly workspace: Workspace;
  readonly thread: LiveThread;
  readonly actor: Actor;
  readonly ownKey: boolean;
  readonly stream: RunStream;
  /** Aborted when the person ends the run. */
  readonly stop: AbortController;
  record: AgentRun;
  /** Settles with the record as it then stands. */
  readonly ended: Promise<AgentRun>;
}

/** Milliseconds that a run waits for a device to follow it, so that what it tells is heard. */
const FOLLOWED_WITHIN = 300;
const COST_USD = 0.02;
export const RUN_TOKENS = { input: 900, output: 100, cacheRead: 0, cacheWrite: 0 };

type Order = Pick<CloudRun, 'person' | 'workspace' | 'thread'> & {
  funding?: IssueRunRequest['funding'];
  trigger?: RunTrigger;
  /** The task that it works on. */
  about?: Pick<AgentRun, 'taskId' | 'occurrenceId'>;
  /** What it does, instead of what the next script says. */
  steps?: readonly RunStep[];
};

const isRunning = ({ runs }: Thread): boolean =>
  [...runs.values()].some(({ run }) => run.ranOn === 'cloud' && run.status === 'running');

/** Grants a run, which then goes on by itself. */
export function startRun(cloud: Cloud, order: Order): CloudRun {
  const { person, workspace, thread, funding, trigger = 'chat', about, steps } = order;
  if (isRunning(thread)) refuse('run_active');
  const { id: threadId, agentId, title } = thread.meta;
  const id = RunId.parse(crypto.randomUUID());
  const ended = Promise.withResolvers<AgentRun>();
  const run: CloudRun = {
    id,
    person,
    workspace,
    thread,
    actor: { kind: 'agent', id: agentId },
    ownKey: funding === 'byok',
    stream: new RunStream(),
    stop: new AbortController(),
    record: {
      id,
      agentId,
      threadId,
      title,
      trigger,
      status: 'running',
      startedAt: cloud.clock.instant(),
      costUsd: 0,
      costStatus: 'actual',
      touchedPages: [],
      ranOn: 'cloud',
      ...about,
    },
    ended: ended.promise,
  };
  cloud.runs.set(id, run);
  writeRun(cloud, thread, run.record);
  const script = steps ?? cloud.scripts.shift() ?? [{ text: 'Done in the cloud.' }];
  work(cloud, run, script).then(
    () => ended.resolve(run.record),
    (error: unknown) => console.error('a run of the stand-in cloud failed:', error),
  );
  return run;
}

async function work(cloud: Cloud, run: CloudRun, script: readonly RunStep[]): Promise<void> {
  await run.stream.followedWithin(FOLLOWED_WITHIN);
  run.stream.tell({ type: 'run.updated', run: run.record });
  const { parts, failure } = await perform(cloud, run, script);
  const { thread, stop, record } = run;
  // Deleted meanwhile: there is nothing left to answer in.
  if (!cloud.runs.has(run.id) || thread.meta === null) return run.stream.end();
  const endedAt = cloud.clock.instant();
  const metadata = { runId: run.id, at: endedAt };
  append(cloud, thread, [{ id: randomId('msg_'), role: 'assistant', parts, metadata }]);
  const status = stop.signal.aborted ? 'cancelled' : failure ? 'failed' : 'succeeded';
  run.record = {
    ...record,
    status,
    endedAt,
    costUsd: COST_USD,
    usage: RUN_TOKENS,
    ...(failure && { errorMessage: failure.fail, errorKind: failure.kind ?? 'unknown' }),
  };
  writeRun(cloud, thread, run.record);
  const { meta } = thread;
  thread.meta = {
    ...meta,
    updatedAt: endedAt,
    lastStatus: status,
    runCount: meta.runCount + 1,
    costUsd: meta.costUsd + COST_USD,
  };
  run.stream.tell({ type: 'run.updated', run: run.record });
  run.stream.end();
}
