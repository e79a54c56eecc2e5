import type { CostStatus, ProjectState } from '@corvelane/protocol';
import { costValue, formatUsdAmount } from '../../ui/format/costs.ts';
import type { BadgeTone } from '../../ui/status/badge.ts';

const STATES: Readonly<Record<ProjectState, { label: string; tone: BadgeTone }>> = {
  waiting: { label: 'Waiting for you', tone: 'warning' },
  working: { label: 'Working', tone: 'accent' },
  idle: { label: 'Idle', tone: 'soft' },
  paused: { label: 'Paused', tone: 'soft' },
  done: { label: 'Done', tone: 'success' },
};

export const stateTone = (state: ProjectState): BadgeTone => STATES[state].tone;
export const stateLabel = (state: ProjectState): string => STATES[state].label;

export const progressLabel = (done: number, total: number): string => `${done} of ${total} done`;
export const donePercent = (done: number, total: number): number => (total ? Math.round((100 * done) / total) : 0);

/** This month's spend against the cap: "~$1.20 / $25". */
export const spendLabel = (spendUsd: number, monthlyCapUsd: number, status: CostStatus): string =>
  `${costValue(spendUsd, status) || '$0'} / ${formatUsdAmount(monthlyCapUsd)}`;
