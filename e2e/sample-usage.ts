/*
 * Builds usage figures in memory for tests and writes nothing. `sampleUsage` gives three agents
 * one run a day for thirty days, with amounts from a sine curve instead of chance, so the same
 * `now` yields the same records. `chargedInTheCloud` returns a fixed summary for two of these
 * agents.
 */
import type { WorkspaceUsage } from '@corvelane/protocol/model/cloud/ai-usage';
import type { RecordedThread } from './chat-app.ts';

const DAY = 24 * 3_600_000;
const DAYS = 30;

/** Three agents that worked for a month, more in the middle of a week. */
export function sampleUsage(now = Date.now()): RecordedThread[] {
  return [
    { agentId: 'agt_scout', dearest: 0.5, modelRef: 'openai:gpt-5.5' },
    { agentId: 'agt_quill', dearest: 0.3, modelRef: 'openai:gpt-5.5' },
    { agentId: 'agt_tally', dearest: 0.12, modelRef: 'openai:gpt-5.4-mini' },
  ].map(({ agentId, dearest, modelRef }, at) => ({
    id: `thr_month_${at}`,
    agentId,
    title: 'The month',
    messages: [],
    runs: Array.from({ length: DAYS }, (_, day) => {
      // `at` shifts the curve, so the agents do not peak together. The value stays between -0.4
      // and 2.6, which keeps `input` at 4,000 or more. For the first agent on day 0 it is 1.1:
      // 64,000 tokens in, 9,143 out.
      const busy = 1.1 + Math.sin((day + at) / 1.1) + 0.5 * Math.sin((day * (at + 2)) / 3);
      // Day 29 falls one minute before `now` and day 0 exactly 29 days earlier, so no run lies in
      // the future.
      const startedAt = new Date(now - (DAYS - 1 - day) * DAY - 60_000).toISOString();
      const input = Math.round(40_000 * busy + 20_000);
      const usage = {
        input,
        output: Math.round(input / 7),
        cacheRead: Math.round(input * (0.7 - at / 20)),
        cacheWrite: 0,
      };
      // The floor of 0.05 keeps the cost above zero on days when `busy` drops below 0.1. On day 0
      // the first agent costs 0.5 × 0.55 = 0.275.
      return {
        id: `run_month_${at}_${day}`,
        startedAt,
        endedAt: startedAt,
        modelRef,
        usage,
        costUsd: dearest * Math.max(0.05, busy / 2),
      };
    }),
  }));
}

/** What the same agents did in the cloud. */
export function chargedInTheCloud(): WorkspaceUsage {
  const now = new Date().toISOString();
  const spent = (costUsd: number, runs: number) => ({
    costUsd,
    ownKeyCostUsd: 0,
    tokens: { input: 9000 * runs, output: 1200 * runs, cacheRead: 30_000 * runs, cacheWrite: 0 },
    runs,
  });
  const agents = [
    { ...spent(3.2, 24), agentId: 'agt_scout' },
    { ...spent(1.1, 9), agentId: 'agt_quill' },
  ];
  // The total is written by hand and must match the agents: 3.2 + 1.1 = 4.3 and 24 + 9 = 33.
  return { from: now, to: now, total: spent(4.3, 33), agents, runs: [] };
}
