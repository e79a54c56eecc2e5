import type { AgentRun, InputBreakdown } from '@corvelane/protocol';
import { EXTERNAL_AGENT_LABELS, externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { cacheReadLine, costCell, costValue, formatTokens, totalTokensText } from '../../../ui/format/costs.ts';
import { runDuration } from '../../../ui/format/time.ts';

// What the footer of a reply tells of its run.

/**
 * "proposed": a change of the run waits for review. "asked": its question waits for an answer. "silent": it ended in good
 * order, but said nothing, and nothing that it tried worked.
 */
export type RunWord = 'done' | 'stopped' | 'proposed' | 'asked' | 'silent' | 'failed';

interface Outcome {
  change: boolean;
  question: boolean;
  silent: boolean;
}

export function runWord({ status }: AgentRun, { change, question, silent }: Outcome): RunWord {
  if (change) return 'proposed';
  if (question) return 'asked';
  if (status === 'failed') return 'failed';
  if (status === 'stopped' || status === 'cancelled') return 'stopped';
  return silent ? 'silent' : 'done';
}

interface FigureRow {
  label: string;
  value: string;
  under: string;
  strong?: boolean;
}

const programOf = ({ modelRef = '' }: AgentRun) => {
  const id = externalAgentOf(modelRef);
  return id ? EXTERNAL_AGENT_LABELS[id] : null;
};

/** The model's name alone, and beneath it the program that it ran in and what stands in brackets after it. */
export function splitModel(run: AgentRun, modelLabel: string): { name: string; under: string } {
  const agent = programOf(run)?.agent;
  const prefix = `${agent} · `;
  const label = agent && modelLabel.startsWith(prefix) ? modelLabel.slice(prefix.length) : modelLabel;
  const [, name = label, note = ''] = /^(.*\S)\s*\(([^()]*)\)\s*$/.exec(label) ?? [];
  return { name, under: [agent && `via ${agent}`, note].filter(Boolean).join(' · ') };
}

export function costTrigger({ usage, costUsd, costStatus }: AgentRun): string {
  const total = totalTokensText(usage);
  const cost = costStatus === 'plan' ? '' : costValue(costUsd, costStatus);
  return total && [total, cost].filter(Boolean).join(' · ');
}

export function figureRows(run: AgentRun, modelLabel: string): FigureRow[] {
  const { usage } = run;
  const model = splitModel(run, modelLabel);
  const rows: FigureRow[] = [
    { label: 'Model', value: model.name, under: model.under },
    ...(usage
      ? [
          { label: 'Input', value: formatTokens(usage.input), under: cacheReadLine(usage) },
          { label: 'Output', value: formatTokens(usage.output), under: '' },
          {
            label: 'Total',
            value: totalTokensText(usage),
            under: 'every request this reply needed, added up',
            strong: true,
          },
        ]
      : []),
    { label: 'Took', value: runDuration(run.startedAt, run.endedAt), under: '' },
    { label: 'Cost', ...costCell(run, programOf(run)?.plan ?? '') },
  ];
  return rows.filter(({ value }) => value);
}

interface BreakdownRow {
  key: string;
  label: string;
  tokens: number;
  /** Of all that is shown, from 0 to 1. */
  share: number;
  color: string;
}

const COLOURS = 8;

/** Which parts of the requests the input went to. */
export function breakdownRows(breakdown: InputBreakdown): BreakdownRow[] {
  const { systemPrompt, workspaceTools, skills, memory, catalog, loadedTools, digest, conversation, summaryCall } =
    breakdown;
  const parts: [key: string, label: string, tokens: number][] = [
    ['systemPrompt', 'System prompt', systemPrompt],
    ['workspaceTools', 'Workspace tools', workspaceTools],
    ['skills', 'Skills', skills],
    ['memory', 'Memory', memory],
    ['catalog', 'Connector catalog', catalog],
    ...loadedTools.map(({ connector, tools, tokens }, place): [string, string, number] => [
      `connector-${place}`,
      `${connector} · ${tools} ${tools === 1 ? 'tool' : 'tools'}`,
      tokens,
    ]),
    ['digest', 'Summarized conversation', digest],
    ['conversation', 'Conversation', conversation],
    ['summaryCall', 'Summary call', summaryCall],
  ];
  const kept = parts.filter(([, , tokens]) => tokens > 0);
  const sum = kept.reduce((total, [, , tokens]) => total + tokens, 0);
  return kept.map(([key, label, tokens], place) => ({
    key,
    label,
    tokens,
    share: tokens / sum,
    color: `var(--chart-${(place % COLOURS) + 1})`,
  }));
}

export function breakdownNote({ cacheRead, requests }: InputBreakdown): string {
  const cached = `${formatTokens(cacheRead)} read from cache`;
  return requests === undefined ? cached : `${requests} ${requests === 1 ? 'request' : 'requests'} · ${cached}`;
}
