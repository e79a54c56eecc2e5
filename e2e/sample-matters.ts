/*
 * Makes short recorded threads, each of one question and one answer, that differ in what the
 * person has to do about them. `thread` derives the ids of the thread, run and messages from one
 * short word and fills in a plain "Done." where nothing else is given. The proposed change is no
 * part of a recording, so `proposeShopPage` writes it through the engine and ties it to its thread
 * by those ids.
 */
import type { Page } from 'playwright-core';
import { askEngine } from './ask-engine.ts';
import type { RecordedThread } from './chat-app.ts';

const ago = (minutes: number): string => new Date(Date.now() - minutes * 60_000).toISOString();

/** A conversation of one question and what the agent made of it. */
function thread(
  id: string,
  agentId: string,
  title: string,
  { minutes, run = {}, parts = [{ type: 'text', text: 'Done.' }] }: { minutes: number; run?: object; parts?: object[] },
): RecordedThread {
  // The word "shop" gives "run_shop", "thr_shop" and "msg_shop". Question and answer share one
  // time, counted back from when the module loads.
  const [runId, at] = [`run_${id}`, ago(minutes)];
  return {
    id: `thr_${id}`,
    agentId,
    title,
    messages: [
      { id: `${runId}-user`, role: 'user', parts: [{ type: 'text', text: title }], metadata: { runId, at } },
      { id: `msg_${id}`, role: 'assistant', parts, metadata: { runId, at } },
    ],
    runs: [{ id: runId, title, ...run }],
  };
}

/** Conversations that wait for the person, as the design shows them. */
export const MATTERS: readonly RecordedThread[] = [
  thread('stand', 'agt_scout', 'Compare stand prices', {
    minutes: 5,
    parts: [
      {
        type: 'tool-ask_user',
        toolCallId: 'call_stand',
        state: 'approval-requested',
        approval: { id: 'ask_stand' },
        input: {
          question: 'Shall I ask the fair to hold a table until Friday?',
          options: ['Yes, hold one', 'Not yet'],
        },
      },
    ],
  }),
  thread('shop', 'agt_quill', 'Shorten the shop page', { minutes: 60 }),
  thread('figures', 'agt_tally', 'Morning figures', { minutes: 120 }),
  thread('budget', 'agt_tally', 'Check the April budget', {
    minutes: 15 * 60,
    run: { status: 'failed', errorKind: 'transport', errorMessage: 'The connection was closed.' },
  }),
];

/** The change that came of one of them; only the engine keeps those. */
export async function proposeShopPage(page: Page): Promise<void> {
  // The run and thread named here are those that `thread('shop', …)` makes, and the agent is the
  // same, so that word can't be changed in one place alone.
  await askEngine(page, 'file.write', {
    path: 'Launch/Shop page.md',
    content: '# Shop page\nA bedside lamp that follows the sun.\n',
    actor: { kind: 'agent', id: 'agt_quill', displayName: 'Quill' },
    propose: true,
    runId: 'run_shop',
    threadId: 'thr_shop',
  });
}
