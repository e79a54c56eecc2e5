import type { AgentRunStatus, DispatchedAction } from '@corvelane/protocol';

type HandOffWord = 'rejected' | 'scheduled' | 'working' | 'waiting' | 'done' | 'stopped' | 'failed';

interface Progress {
  /** The other conversation has a run that goes on. */
  running: boolean;
  /** It asks, or proposes something. */
  waitsForPerson: boolean;
  /** Its report has come back. */
  reported: boolean;
  reportedStatus: AgentRunStatus | undefined;
}

/** How work stands that was handed to another agent. */
export function handOffWord(
  { status, threadId, action }: Pick<DispatchedAction, 'status' | 'threadId' | 'action'>,
  { running, waitsForPerson, reported, reportedStatus }: Progress,
): HandOffWord {
  if (status === 'rejected') return 'rejected';
  if (running) return 'working';
  if (waitsForPerson) return 'waiting';
  if (!threadId) return action.at || action.schedule ? 'scheduled' : 'working';
  if (!reported) return 'working';
  return reportedStatus === 'stopped' || reportedStatus === 'failed' ? reportedStatus : 'done';
}

export function sentLine(agentName: string, word: HandOffWord): string {
  if (word === 'rejected') return `For ${agentName} · rejected`;
  return word === 'done' ? `Sent to ${agentName}` : `Sent to ${agentName} · ${word}`;
}
