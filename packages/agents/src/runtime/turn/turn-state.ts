import type { AgentRun, ThreadMessage } from '@corvelane/protocol';
import type { ContextBudget } from '../../context/budget.ts';
import type { WireFamily } from '../../models/language-models.ts';
import type { BegunCalls } from '../calls/claims.ts';
import type { TurnSetup } from '../prepare/turn-setup.ts';
import type { RunCaps } from '../run/run-caps.ts';
import type { RunMeter } from '../run/run-meter.ts';
import type { TurnIdentity } from '../run/run-record.ts';
import type { AgentTurnParams } from './turn-params.ts';
import type { TurnParts } from './turn-parts.ts';

/** A turn on its way. */
export interface Turn {
  readonly parts: TurnParts;
  readonly params: AgentTurnParams;
  readonly identity: TurnIdentity;
  readonly setup: TurnSetup;
  /** The record, which fills as the turn goes. */
  readonly run: AgentRun;
  readonly caps: RunCaps;
  readonly meter: RunMeter;
  readonly family: WireFamily;
  /** Identify the run to the account's gateway, which bills it. */
  readonly headers: Readonly<Record<string, string>> | undefined;
  /** When its time is up, in milliseconds since the epoch. */
  readonly deadline: number;
  readonly budget: ContextBudget;
  /** The person's new message as it is stored; nothing on a turn that goes on without one. */
  readonly message: ThreadMessage | undefined;
  readonly framing: TurnFraming;
  /** What the person answered about any other call may be asked again. */
  readonly begunCalls: BegunCalls;
  /** Connector tools that need no further approval in this conversation. */
  readonly approvedForChat: ReadonlySet<string>;
}

/** What the model is told around the person's words. */
export interface TurnFraming {
  readonly open: string;
  readonly closing: string;
}

export const coordinates = ({ params }: Pick<Turn, 'params'>): boolean =>
  params.project?.role === 'coordinator' && !params.subagent;
