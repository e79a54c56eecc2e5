/*
 * Maps stored states and kinds to the words that people read. `table` turns a record into a lookup
 * function, and a value that is not listed gives undefined, so callers have to handle that.
 */
import type { AgentRunStatus } from '@corvelane/protocol';
import { ownEntry } from '@corvelane/protocol/util/schema';

// What people read for the states and kinds that are stored. Values that are not listed have no label.

const table = (labels: Readonly<Record<string, string>>) => (value: string) => ownEntry(labels, value);

/**
 * Typed by `AgentRunStatus`, so a status added there does not compile until it has a label here.
 * The other tables take any string as key and give no such warning.
 */
const RUN_STATUSES: Readonly<Record<AgentRunStatus, string>> = {
  running: 'Running',
  succeeded: 'Done',
  stopped: 'Stopped',
  failed: 'Failed',
  cancelled: 'Canceled',
};
export const runStatusLabel = table(RUN_STATUSES);

export const occurrenceStatusLabel = table({
  running: 'Running',
  waiting: 'Waiting',
  done: 'Done',
  failed: 'Failed',
  cancelled: 'Canceled',
  skipped: 'Skipped',
});

export const occurrenceTriggerLabel = table({
  manual: 'Started by you',
  at: 'Scheduled time',
  cron: 'Repeating schedule',
  agent: 'Started by an agent',
  event: 'Event',
});

export const stepStateLabel = table({
  pending: 'Pending',
  running: 'Running',
  review: 'Review',
  'awaiting-person': 'Your turn',
  question: 'Question',
  done: 'Done',
  failed: 'Failed',
});

export const transportLabel = table({ stdio: 'Runs locally', http: 'Remote', sse: 'Remote' });

/** After a verb: "Importing a Logseq graph". */
export const importSourceName = table({
  obsidian: 'an Obsidian vault',
  logseq: 'a Logseq graph',
  notion: 'a Notion export',
  markdown: 'a folder of notes',
});

/**
 * Any place but "cloud" is left unsaid.
 */
export const runStartedText = (name: string, where?: string): string =>
  `${name} started${where === 'cloud' ? ' in the cloud' : ''}.`;
