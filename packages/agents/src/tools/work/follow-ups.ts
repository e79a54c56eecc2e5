// An agent's own alarm clock: it wakes once, later, in the same conversation, with a note from itself.
import { z } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import { tool, type ToolSet } from 'ai';
import type { ToolSetOptions } from '../../runtime/calls/tool-set-options.ts';

type FollowUpOptions = NonNullable<ToolSetOptions['followUps']>;

const MINUTE_MS = 60_000;

/**
 * Both tools find their timers by thread, and by project where there is one. A caller can pass a
 * `clock` of its own to fix what counts as now.
 */
export const followUpTools = (
  { timers, runId, threadId, projectId }: FollowUpOptions,
  clock: () => Date = () => new Date(),
): ToolSet => {
  const project = projectId === undefined ? {} : { projectId };
  return {
    follow_up: tool({
      description:
        'Wake yourself in this conversation once, later, to check on something or to come back at a time the person ' +
        'named. When it comes due you get your note as a message here and take a turn with the conversation in front ' +
        'of you. Give in_minutes or at, not both. Work that repeats belongs in a recurring task.',
      inputSchema: z.object({
        note: z
          .string()
          .min(1)
          .describe('what to check and what to tell the person when you wake, written to yourself'),
        in_minutes: z.number().positive().optional().describe('how long from now'),
        at: z.string().optional().describe('ISO datetime to wake at'),
      }),
      async execute({ note, in_minutes: minutes, at }) {
        // Read once, so that the check, the stored creation time and the spoken answer all speak
        // of the same moment.
        const now = clock();
        const due = dueTime(now, minutes, at);
        // A string is the reason for a refusal; it goes back to the model as the answer, and no
        // timer is set.
        if (typeof due === 'string') return due;
        const id = `fu_${crypto.randomUUID()}`;
        const times = { dueAt: due.toISOString(), createdAt: now.toISOString() };
        try {
          // A failure to store becomes a sentence for the model instead of an error, so it does
          // not believe it will be woken.
          await timers.set({ id, threadId, ...project, ...times, note: note.trim() }, runId);
        } catch (error) {
          return `The follow-up could not be set: ${reasonOf(error)}`;
        }
        return `You will be woken here on ${spoken(due)}. It is now ${spoken(now)}.`;
      },
    }),
    cancel_follow_ups: tool({
      description:
        'Cancel every follow-up still pending in this conversation, when the person no longer wants it or the reason ' +
        'for it is gone.',
      inputSchema: z.object({}),
      async execute() {
        const cancelled = await timers.cancel({ threadId, ...project, runId });
        if (cancelled === 0) return 'No follow-up was pending.';
        return `Cancelled ${cancelled} pending follow-up${cancelled === 1 ? '' : 's'}.`;
      },
    }),
  };
};

/** When to wake, or why the agent cannot be woken then. */
function dueTime(now: Date, minutes: number | undefined, at: string | undefined): Date | string {
  // The two comparisons agree when both values are missing and when both are given, so one line
  // turns away either case.
  if ((minutes === undefined) === (at === undefined)) return 'Give exactly one of `in_minutes` and `at`.';
  // After the check above, `minutes` is surely set when `at` is not. At 10:00, 15 minutes add
  // 900,000 ms and give 10:15.
  const due = new Date(at ?? now.getTime() + minutes! * MINUTE_MS);
  const isNow = `It is now ${now.toISOString()}.`;
  // Also catches a number of minutes beyond what a Date can hold, such as 1e12. It has to come
  // before the caller's `toISOString`, which throws on an invalid date.
  if (Number.isNaN(due.getTime())) return `"${at ?? `in ${minutes} minutes`}" is not a datetime. ${isNow}`;
  // The time must be strictly later. A Date drops fractions of a millisecond, so 0.00001 minutes
  // (0.6 ms) falls on now and counts as passed.
  return due > now ? due : `That time has passed. ${isNow}`;
}

/**
 * No time zone is set, so times are spoken in the zone of the machine this runs on, and the zone's
 * name is part of the text.
 */
const SPOKEN = new Intl.DateTimeFormat('en-US', {
  weekday: 'short',
  month: 'short',
  day: 'numeric',
  year: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
  timeZoneName: 'short',
});
const spoken = (time: Date): string => SPOKEN.format(time);
