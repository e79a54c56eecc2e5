import { RpcError, type RefusalCode } from '@corvelane/protocol';
import { isEventEnvelope } from '@corvelane/protocol/ipc/event-envelope';
import type { EngineEvent, EngineEventType } from '@corvelane/protocol/ipc/events';
import { errorSentence } from '../failure-sentences.ts';
import type { Chat } from './chat/chat.ts';
import type { ConversationState } from './chat/conversation.ts';
import type { EngineConnection } from './connection/connection.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { inBackground, oneAtATime } from './connection/reads.ts';
import type { cloud } from './cloud.ts';
import { HOLD_OVERTAKEN_SENTENCE } from './refusal-sentences.ts';
import type { Toasts } from './toasts.ts';
import type { ImportProgress } from './workspace/imports.ts';

type Routes = { [Type in EngineEventType]?: (event: Extract<EngineEvent, { type: Type }>) => void };

interface Followers extends Pick<ReturnType<typeof cloud>, 'setCloudStatus' | 'noteCloudActivity'>, Chat {
  scheduleTreeRefresh: () => void;
  refreshUnread: () => Promise<void>;
  refreshPending: () => Promise<void>;
  noteHistoryChanged: () => void;
  refreshTasks: () => Promise<void>;
  refreshRoutines: () => Promise<void>;
  refreshRegistrations: () => Promise<void>;
  reloadPluginRows: () => Promise<void>;
  refreshEditorContributes: () => Promise<void>;
  refreshModelCatalogs: () => Promise<unknown>;
  noteImportProgress: (progress: ImportProgress) => void;
  onSearchIndexing: (event: Extract<EngineEvent, { type: 'search.indexing' }>) => void;
  projectsStore: { onEvent(event: EngineEvent): void };
  connectorsStore: { onEvent(event: EngineEvent): void };
}

const FOLLOW_LOST = 'follow_lost';

/** Keeps what the screens read in step with what the engine tells. Screens hear of each event first. */
export function followEvents({ onMessage }: EngineConnection, lists: Followers, toast: Toasts) {
  const joined = new Emitter<EngineEvent>('An event of the engine could not be handled');
  const { store } = lists;
  const reread = (...reads: Promise<unknown>[]): void => {
    for (const read of reads) inBackground('Reading again after a change', read);
  };
  /** Only conversations that a screen has opened follow their runs. */
  const held = ({ threadId }: { threadId: string }, change: (conversation: ConversationState) => void): void => {
    const conversation = store.peek(threadId);
    if (conversation) change(conversation);
  };
  const streamed = (event: { threadId: string; runId: string }, change: (conversation: ConversationState) => void) =>
    held(event, (conversation) => {
      conversation.claimRun(event.runId);
      change(conversation);
    });
  const rereadUnread = oneAtATime('Reading which pages are unread', () => lists.refreshUnread());
  const rereadPending = oneAtATime('Reading the proposals', () => lists.refreshPending());
  const rereadShownChat = oneAtATime('Reading the changes of a conversation', () => lists.loadChatCheckpoints());
  const checkpointChanged = ({ checkpoint }: { checkpoint: { threadId?: string | undefined } }): void => {
    rereadPending();
    rereadUnread();
    if (checkpoint.threadId === undefined) rereadShownChat();
    else reread(lists.loadChatCheckpoints(checkpoint.threadId));
    lists.noteHistoryChanged();
  };
  const modelsChanged = (): void => reread(lists.refreshModelCatalogs());
  const tasksChanged = (): void => reread(lists.refreshTasks());

  const routes: Routes = {
    'cloud.status': ({ status }) => reread(lists.setCloudStatus(status)),
    'cloud.activity': ({ entry }) => lists.noteCloudActivity(entry),
    'tree.changed': () => lists.scheduleTreeRefresh(),
    'page.changed': rereadUnread,
    'checkpoint.created': checkpointChanged,
    'checkpoint.updated': checkpointChanged,
    'checkpoint.overruled': () => toast.info('A change you rejected was applied on another device.'),

    'run.text': (event) => streamed(event, (conversation) => conversation.appendText(event.text)),
    'run.reasoning': (event) => streamed(event, (conversation) => conversation.appendReasoning(event.text)),
    'run.tool': (event) =>
      streamed(event, (conversation) => conversation.appendTool(event.callId, event.name, event.args)),
    'run.toolProgress': (event) => held(event, (conversation) => conversation.progressTool(event.callId, event)),
    'run.toolResult': (event) =>
      held(event, (conversation) => conversation.finishTool(event.callId, event.output, event.errorText)),
    'run.updated': ({ run }) => {
      lists.noteRun(run);
      held(run, (conversation) => {
        conversation.waitingNote.set(null);
        if (conversation.sendErrorCode() === FOLLOW_LOST) conversation.clearSendError();
      });
    },
    'run.waiting': (event) =>
      held(event, (conversation) => conversation.waitingNote.set('Waiting for the model to free up.')),
    'run.lost': (event) =>
      held(event, (conversation) => conversation.failSend('The connection to this run was lost.', FOLLOW_LOST)),
    'thread.changed': (event) => {
      held(event, ({ id }) => reread(lists.fill(id)));
      reread(lists.loadWaiting());
    },

    'occurrence.updated': tasksChanged,
    'occurrences.changed': tasksChanged,
    'switches.changed': () => reread(lists.refreshTasks(), lists.refreshRoutines()),
    'registrations.changed': () => reread(lists.refreshRegistrations()),
    'hold.overtaken': () => toast.error(HOLD_OVERTAKEN_SENTENCE),
    'hold.refused': ({ message, code }) => toast.error(errorSentence(new RpcError(message, code as RefusalCode))),

    'import.progress': ({ done, total, path }) => lists.noteImportProgress({ done, total, path }),
    'search.indexing': lists.onSearchIndexing,
    'plugin.changed': () => reread(lists.reloadPluginRows(), lists.refreshEditorContributes()),
    'plugin.toast': ({ kind = 'info', message }) => toast.show(kind, message),
    'external.changed': modelsChanged,
    'models.changed': modelsChanged,
  };

  function onEvent(event: EngineEvent): void {
    joined.emit(event);
    (routes[event.type] as ((event: EngineEvent) => void) | undefined)?.(event);
    lists.projectsStore.onEvent(event);
    lists.connectorsStore.onEvent(event);
  }
  onMessage((message) => {
    if (isEventEnvelope(message)) onEvent(message.event);
  });
  return { onEngineEvent: joined.on };
}
