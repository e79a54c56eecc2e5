/*
 * Holds a finished conversation about lamps and the scripted replies with which a model server
 * carries on another subject, the fair. The recorded thread is complete in itself: its messages
 * and its run refer to each other by id, and its times are taken when the module loads. The
 * replies are picked by patterns, so their texts and the questions that a test types have to fit
 * together. The second breaks off, and the third asks for an edit and an answer from the person.
 */
import type { ThreadMessage } from '@corvelane/protocol';
import type { RecordedThread } from './chat-app.ts';
import type { Reply } from './stand-ins/model-server.ts';

const AN_HOUR_AGO = new Date(Date.now() - 3_600_000).toISOString();
/**
 * A tool call that has already ended, with the same output whatever the tool was. The id has to
 * differ between the calls of a message.
 */
const done = (name: string, id: string, input: object) => ({
  type: `tool-${name}`,
  toolCallId: id,
  state: 'output-available',
  input,
  output: 'Done. It took effect at once.',
});

/**
 * Both messages carry the `runId` "run_lamps", which is also the id of the run in `LAMPS`; change
 * one and the usage and cost no longer belong to this answer.
 */
const messages: ThreadMessage[] = [
  {
    id: 'run_lamps-user',
    role: 'user',
    parts: [{ type: 'text', text: 'When do the first lamps leave the workshop?' }],
    metadata: { runId: 'run_lamps', at: AN_HOUR_AGO },
  },
  {
    id: 'msg_lamps',
    role: 'assistant',
    parts: [
      done('search_workspace', 'call_1', { query: 'workshop' }),
      done('read_file', 'call_2', { path: 'Launch/Reviewers/Shortlist.md' }),
      done('edit_file', 'call_3', { path: 'Weekly notes.md' }),
      {
        type: 'text',
        text: 'On 7 April, a week before we open. The first six go to the reviewers, the rest to the shop. I noted the day in [[Weekly notes]].',
      },
    ],
    metadata: { runId: 'run_lamps', modelRef: 'openai:Meridian 3', at: AN_HOUR_AGO },
  },
];

/** What the design shows of a conversation about lamps. */
export const LAMPS: RecordedThread = {
  id: 'thr_lamps',
  agentId: 'agt_scout',
  title: 'The first lamps',
  messages,
  runs: [{ id: 'run_lamps', usage: { input: 13_900, output: 300, cacheRead: 8000, cacheWrite: 0 }, costUsd: 0.031 }],
};

/** How it goes on: to the first question with steps and half an answer, to the second with decisions for the person. */
export const FAIR_REPLIES: readonly Reply[] = [
  {
    to: /autumn fair/,
    text: 'The fair has moved to 18 June, nine weeks after we open. I am looking up what a stand costs now.',
    calls: [
      { name: 'read_file', input: { path: 'Launch/Launch plan.md' } },
      { name: 'search_workspace', input: { query: 'stand' } },
      { name: 'list_files', input: {} },
    ],
  },
  { to: /Reviewers\//, text: 'A full stand now costs €2,400, and a shared table is €650.', breaks: 'stall' },
  {
    to: /shared table/,
    text: 'Yes: it reaches the same visitors for a quarter of the money.',
    calls: [
      {
        id: 'call_edit',
        name: 'edit_file',
        input: {
          path: 'Weekly notes.md',
          old_text: 'The samples arrived.',
          new_text: 'The samples arrived.\nBook a shared table for 18 June.',
        },
      },
      {
        id: 'call_ask',
        name: 'ask_user',
        input: {
          question: 'Shall I ask the fair to hold a table until Friday?',
          options: ['Yes, hold one', 'Not yet'],
        },
      },
    ],
  },
];
