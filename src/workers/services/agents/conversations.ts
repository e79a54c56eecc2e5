/*
 * Answers the requests about stored conversations: listing, opening, deleting, their settings, and
 * how full the model's context is. Reads go straight to the thread store, while deleting and
 * compacting hold the conversation's lock as they change it. Opening one first asks threadSync for
 * news and may hand its runs to cloudTurns. The context figures and the compaction both take their
 * model from modelRefOf, so they speak of the same one.
 */
import { APP_DEFAULT_MODEL_REF, withThreadLock } from '@corvelane/agents';
import { contextBudgetFor, projectedInputTokens, transcriptCharsOf } from '@corvelane/agents/context/budget';
import { compactThread } from '@corvelane/agents/context/digest';
import { ConversationDeleted } from '@corvelane/agents/orchestrator/conversation-deleted';
import { inBackground } from '@corvelane/orchestration/background';
import type { EngineHandlers, ThreadMessage } from '@corvelane/protocol';
import { externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { threadVisibleToPerson, type ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import type { Workspace } from '../../workspace/workspace.ts';

/** The conversations as they are stored, and what the person sets for one. */
export function conversationHandlers(workspace: Workspace) {
  const { engine, threads, orchestrator, threadSync, cloudTurns, models } = workspace;
  const metaOf = async (id: string): Promise<ThreadMeta> => {
    const meta = await threads.readMeta(id);
    if (!meta) throw new Error(`conversation not found: ${id}`);
    return meta;
  };

  return {
    'thread.list': async ({ agentId, limit }) => {
      const listed = await threads.listThreads(agentId);
      // Filtered before it is cut, so hidden conversations take up no places: with a limit of 20
      // and 5 hidden among the first 20, the answer still reaches 20 if there are enough others.
      return { threads: listed.filter(threadVisibleToPerson).slice(0, limit) };
    },
    'thread.get': async ({ id }) => {
      // Started before the local transcript is looked at, and awaited only when that transcript is
      // empty.
      const news = threadSync.bringUpToDate(id);
      // What is here is shown at once; a window hears when more comes.
      if (await threads.fromTranscript(id, isEmpty)) await news;
      else inBackground(news, 'a conversation is shown as this device has it');
      // Read after the wait above, so that a conversation which had no messages here is answered
      // with what has just arrived. An id without stored meta ends in an error.
      const meta = await metaOf(id);
      const runs = await threads.readRuns(id);
      if (meta.runsOn === 'cloud') {
        cloudTurns.warm(id);
        cloudTurns.resume(runs, id);
      }
      return { meta, messages: await threads.readMessages(id), runs };
    },
    'thread.delete': async ({ id }) => {
      // A run that ended later would write the conversation anew, also one that has not begun.
      orchestrator.cancel(id, new ConversationDeleted());
      // Cancelled by their own ids too, besides the conversation's id above. This has to come
      // before the delete, which removes what the ids are read from.
      const running = (await threads.readRuns(id)).filter(({ status }) => status === 'running');
      for (const run of running) orchestrator.cancel(run.id);
      // The same lock as compaction takes, so that the two do not work on one conversation at
      // once.
      await withThreadLock(id, () => threads.deleteThread(id));
      engine.events.emit({ type: 'tree.changed' });
      return {};
    },
    'thread.setConnectorsOff': async ({ threadId, ...choice }) => {
      await threads.setConnectorsOff(threadId, choice);
      return {};
    },
    'thread.setSources': async ({ threadId, ...choice }) => {
      await threads.setSources(threadId, choice);
      return {};
    },
    'thread.setRunsOn': async ({ threadId, ...choice }) => {
      await threads.setRunsOn(threadId, choice);
      // The choice is stored first. Going back from the cloud needs no call here.
      if (choice.runsOn === 'cloud') cloudTurns.warm(threadId);
      return {};
    },
    'thread.follow': async ({ id }) => {
      cloudTurns.resume(await threads.readRuns(id), id);
      return {};
    },
    'thread.context': async ({ id }) => {
      const meta = await metaOf(id);
      const modelRef = modelRefOf(meta);
      const info = models.registry.modelInfo(modelRef);
      const external = externalAgentOf(modelRef) !== null;
      // Only an external agent's own figures count. What an earlier external agent left in the
      // meta is ignored once the conversation has another model.
      const told = external ? meta.external : undefined;
      const window = told?.contextWindow ?? info?.contextWindow ?? null;
      // A reported window replaces the registry's: with 200000 reported and 128000 registered, the
      // budget is reckoned from 200000. Without registry info the budget gets no window at all,
      // though the answer still carries the reported one.
      const { usable, soft } = contextBudgetFor(info && { ...info, ...(window !== null && { contextWindow: window }) });
      // A function, so that the messages are read only when no usage was reported. A reported 0
      // counts as reported.
      const projected = async () =>
        projectedInputTokens({
          lastRunInputTokens: meta.lastRunInput,
          transcriptChars: transcriptCharsOf(await threads.readMessagesSinceDigest(id)),
          newMessageChars: 0,
        });
      return { used: told?.contextUsed ?? (await projected()), usable, soft, window, modelRef, external };
    },
    'thread.compact': async ({ id }) => {
      const meta = await metaOf(id);
      const removedMessages = await withThreadLock(id, () => compact(workspace, meta));
      // Read anew, since the meta above dates from before the digest. The old one serves if the
      // conversation has gone meanwhile.
      return { meta: (await threads.readMeta(id)) ?? meta, removedMessages };
    },
  } satisfies Partial<EngineHandlers>;
}

const isEmpty = (messages: readonly ThreadMessage[]): boolean => messages.length === 0;

/**
 * The first that is neither null nor undefined wins, so the run's model goes before the one set
 * for the conversation.
 */
const modelRefOf = ({ runModelRef, modelRef }: ThreadMeta): string => runModelRef ?? modelRef ?? APP_DEFAULT_MODEL_REF;

/** The same digest as a turn writes when the conversation gets too long. */
async function compact({ client, threads, models: { registry } }: Workspace, meta: ThreadMeta): Promise<number> {
  const { modelMessagesOf } = await import('@corvelane/agents/runtime/model/request-messages');
  const { id: threadId } = meta;
  const modelRef = modelRefOf(meta);
  const info = registry.modelInfo(modelRef);
  // One object for the whole compaction: however often messages are converted, the resolved
  // entries and the folder notes already seen are shared.
  const files = {
    engine: client,
    store: threads,
    threadId,
    resolved: new Map<string, Promise<unknown>>(),
    warn: (sentence: string) => console.warn(`while conversation ${threadId} was summarised: ${sentence}`),
    seenFolderNotes: new Set<string>(),
    inputs: info?.inputs,
  };
  const { removedMessages } = await compactThread({
    store: threads,
    threadId,
    model: await registry.languageModel(modelRef),
    modelRef,
    contextWindow: info?.contextWindow,
    toModelMessages: (stored) => modelMessagesOf(files, stored),
  });
  return removedMessages;
}
