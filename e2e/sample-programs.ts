/*
 * Places two agent programs beside the workspace and writes the state file that lists them as
 * installed and signed in, with their usage limits. The programs are placed first, because the
 * path of each executable goes into its entry. The finished entries are laid over the empty state
 * and saved under `user-data`.
 */
import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { PlanLimits } from '@corvelane/protocol';
import {
  emptyExternalAgentsState,
  ExternalAgentEntry,
  type ExternalAgentsState,
} from '@corvelane/protocol/model/agents/external-agents';
import type { RunningApp } from './running-app.ts';
import { placeProgram } from './stand-ins/agent-program/index.ts';

const HOUR = 3_600_000;
/**
 * The extra minute keeps the distance above the full number of hours while a test gets going:
 * `later(2)` is 2 h 1 min ahead, so a minute later two whole hours still remain.
 */
const later = (hours: number): string => new Date(Date.now() + hours * HOUR + 60_000).toISOString();

/** Agent programs of a person who has two of them, as the application would have recorded them. */
export async function writeSamplePrograms({ workspace }: Pick<RunningApp, 'workspace'>): Promise<void> {
  const folder = dirname(workspace);
  const now = new Date().toISOString();
  const kept = (tier: string, windows: PlanLimits['windows']) => ({
    readAt: now,
    limits: { fetchedAt: now, tier, windows },
  });
  // `as const` keeps the literal type of `source`; as a plain string it would be too wide for a
  // field that takes fixed words.
  const installed = async (name: 'claude-agent' | 'codex', programVersion: string) => {
    const { executable: path } = await placeProgram(name, join(folder, name));
    return { version: programVersion, programVersion, path, source: 'downloaded' as const };
  };
  // The two entries differ on purpose-relevant points: the first has room left in each window,
  // while the second has used 96 percent of its session, which resets in 0.6 h plus the minute,
  // about 37 minutes. The second also has an update on offer, 0.151.0 over the installed 0.150.0.
  const agents: ExternalAgentsState['agents'] = {
    'claude-agent': ExternalAgentEntry.parse({
      installed: await installed('claude-agent', '2.1.14'),
      signedIn: true,
      account: 'mara@dusk.example',
      plan: 'max',
      limits: kept('max', [
        { kind: 'session', label: 'Session (5h)', usedPercent: 42, resetsAt: later(2) },
        { kind: 'weekly', label: 'Weekly', usedPercent: 18, resetsAt: later(96) },
        { kind: 'model', label: 'Weekly · Opus', usedPercent: 3, resetsAt: later(96) },
      ]),
    }),
    codex: ExternalAgentEntry.parse({
      installed: await installed('codex', '0.150.0'),
      signedIn: true,
      account: 'mara@dusk.example',
      plan: 'plus',
      lastTest: { at: now, ok: true, message: 'ok' },
      update: { checkedAt: now, version: '0.151.0', programVersion: '0.151.0', supported: true, tarballBytes: 31e6 },
      limits: kept('plus', [
        { kind: 'session', label: 'Session (5h)', usedPercent: 96, resetsAt: later(0.6) },
        { kind: 'weekly', label: 'Weekly', usedPercent: 61, resetsAt: later(48) },
      ]),
    }),
  };
  // `writeFileSync` makes no folders, so `user-data` must exist by now. `agents` comes after the
  // spread and replaces the map of the empty state.
  writeFileSync(
    join(folder, 'user-data/external-agents.json'),
    JSON.stringify({ ...emptyExternalAgentsState(), agents }),
  );
}
