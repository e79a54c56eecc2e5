import { AgentRun } from '../../model/threads/runs.ts';
import { SpendSummary, SpendWindow } from '../../model/agents/spend.ts';
import { ThreadMeta } from '../../model/threads/threads.ts';
import { RunsOn } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { byId, Nothing, Texts } from './fields.ts';

/** The agent's library decides what a message holds, so it is not described a second time here. */
const messages = z.array(z.unknown());
const thread = record({ threadId: z.string(), agentId: z.string() });
const ofAgent = record({ agentId: z.string().optional() });

export const threadMethods = {
  'thread.list': method(
    ofAgent.extend({ limit: z.int().min(1).max(500).default(50) }),
    record({ threads: z.array(ThreadMeta) }),
  ),
  'thread.get': method(byId, record({ meta: ThreadMeta, messages, runs: z.array(AgentRun) })),
  'thread.delete': method(byId, Nothing),
  'thread.setConnectorsOff': method(thread.extend({ connectorsOff: Texts }), Nothing),
  /** Sent whole every time. Null: no fence. An empty list: no folder at all. */
  'thread.setSources': method(thread.extend({ webOff: z.boolean(), scopeFolders: Texts.nullable() }), Nothing),
  'thread.setRunsOn': method(thread.extend({ runsOn: RunsOn }), Nothing),
  /** Takes up the stream of a cloud run that this device lost. */
  'thread.follow': method(byId, Nothing),
  /** Another turn without new input, such as after a run that stopped at a limit: `continues` is that run. */
  'thread.continue': method(record({ id: z.string(), continues: z.string().optional() }), record({ run: AgentRun })),
  'thread.compact': method(byId, record({ meta: ThreadMeta, removedMessages: z.number() })),
  /** How full the model's context is, in tokens. */
  'thread.context': method(
    byId,
    record({
      used: z.number(),
      usable: z.number(),
      window: z.number().nullable(),
      soft: z.number(),
      modelRef: z.string(),
      /** The figures are those of an external agent program, which shortens its conversations itself. */
      external: z.boolean(),
    }),
  ),
};

export const runMethods = {
  'run.list': method(ofAgent.extend({ limit: z.int().min(1).default(50) }), record({ runs: z.array(AgentRun) })),
  'spend.summary': method(record({ window: SpendWindow }), SpendSummary),
  'run.get': method(byId, record({ run: AgentRun, messages })),
  /** A conversation's id stands for its next run, which the cloud has yet to grant. */
  'run.cancel': method(byId, record({ cancelled: z.boolean() })),
  /** Clears an ended run from the Inbox. */
  'run.dismiss': method(byId, Nothing),
};
