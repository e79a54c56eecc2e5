/*
 * Gives an agent the answers of its earlier runs as one text, by turning the tool's input into a
 * request to the `read` function it was handed. Matching words, ordering and limiting are left to
 * that function.
 */
import { z } from '@corvelane/protocol';
import { tool, type ToolSet } from 'ai';
import type { ReadPreviousRuns } from '../../runtime/turn/turn-params.ts';

const DEFAULT_RUNS = 3;
const MOST_RUNS = 10;

export const previousRunsTools = (read: ReadPreviousRuns): ToolSet => ({
  previous_runs: tool({
    description:
      'What the earlier runs of this same recurring task or routine ended with, newest first: when each started, and ' +
      'its whole final answer. Read it before you report, so that the person is not told again what an earlier run told ' +
      'them, and to see how something stood before. query keeps only the runs that say those words; before goes further ' +
      'back than the oldest run you were given.',
    inputSchema: z.object({
      query: z.string().optional().describe('words the answer must contain, all of them, in any order and any case'),
      limit: z
        .int()
        .min(1)
        .max(MOST_RUNS)
        .optional()
        .describe(`how many runs to return; ${DEFAULT_RUNS} when left out`),
      before: z.string().optional().describe('ISO datetime; only runs that started before it are returned'),
    }),
    async execute({ query = '', limit = DEFAULT_RUNS, before }) {
      // Checked first because `toISOString` below throws on an invalid date. A valid one is passed
      // on in UTC: 2030-01-01T10:00+02:00 becomes 2030-01-01T08:00:00.000Z.
      if (before !== undefined && Number.isNaN(Date.parse(before))) return `"${before}" is not a datetime.`;
      const runs = await read({
        limit,
        ...(before !== undefined && { before: new Date(before).toISOString() }),
        ...(query.trim() && { query }),
      });
      // No runs join to an empty string, which gives way to the sentence.
      return runs.map(({ at, text }) => `## ${at}\n${text}`).join('\n\n') || 'No earlier run matches.';
    },
  }),
});
