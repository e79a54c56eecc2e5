import type { AgentRun } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { inBackground, oneAtATime } from '../connection/reads.ts';
import type { ConversationState } from './conversation.ts';
import type { ConversationStore } from './conversation-store.ts';

const FOLLOW_LOST = 'follow_lost';

interface Reads {
  noteRun: (run: AgentRun) => void;
  fill: (threadId: string) => Promise<void>;
  loadWaiting: () => Promise<void>;
  /** Of the conversation on screen, when none is named. */
  loadChatCheckpoints: (threadId?: string) => Promise<void>;
}

/** What the engine tells of runs and conversations. Only conversations that a screen has opened follow their runs. */
export function hearing(store: ConversationStore, reads: Reads): Concern<object>['hears'] {
  const held = ({ threadId }: { threadId: string }, change: (conversation: ConversationState) => void): void => {
    const conversation = store.peek(threadId);
    if (conversation) change(conversation);
  };
  const streamed = (event: { threadId: string; runId: string }, change: (conversation: ConversationState) => void) =>
    held(event, (conversation) => {
      conversation.claimRun(event.runId);
      change(conversation);
    });
  const rereadShown = oneAtATime('Reading the changes of a conversation', () => reads.loadChatCheckpoints());
  const checkpointChanged = ({ checkpoint }: { checkpoint: { threadId?: string | undefined } }): void => {
    const { threadId } = checkpoint;
    if (threadId === undefined) rereadShown();
    else inBackground('Reading the changes of a conversation', reads.loadChatCheckpoints(threadId));
  };

  return {
    'run.text': (event) => streamed(event, (conversation) => conversation.appendText(event.text)),
    'run.reasoning': (event) => streamed(event, (conversation) => conversation.appendReasoning(event.text)),
    'run.tool': (event) =>
      streamed(event, (conversation) => conversation.appendTool(event.callId, event.name, event.args)),
    'run.toolProgress': (event) => held(event, (conversation) => conversation.progressTool(event.callId, event)),
    'run.toolResult': (event) =>
      held(event, (conversation) => conversation.finishTool(event.callId, event.output, event.errorText)),
    'run.updated': ({ run }) => {
      reads.noteRun(run);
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
      held(event, ({ id }) => inBackground('Reading a changed conversation', reads.fill(id)));
      inBackground('Reading what waits for the person', reads.loadWaiting());
    },
    'checkpoint.created': checkpointChanged,
    'checkpoint.updated': checkpointChanged,
  };
}
