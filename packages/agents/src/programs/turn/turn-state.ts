import type { InputBreakdown, ThreadMessage } from '@corvelane/protocol';
import { EXTERNAL_AGENT_LABELS, type ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { runCapsFor, runTimeoutMs, type RunCaps } from '../../runtime/run/run-caps.ts';
import type { Conversation, OpenRun } from '../../runtime/turn/open-run.ts';
import type { AgentTurnParams } from '../../runtime/turn/turn-params.ts';
import type { TurnParts } from '../../runtime/turn/turn-parts.ts';
import type { UnfinishedReply } from '../../threads/transcripts/unfinished-replies.ts';
import type { ExternalAgentsHost } from '../installed/host.ts';
import type { StartedAgent } from '../session/connection.ts';
import type { RefusedEdit } from '../session/permissions.ts';
import { vendorFor } from '../vendors/index.ts';
import type { ExternalVendor, SessionFolders } from '../vendors/vendor.ts';
import type { OpenSession } from './open-session.ts';
import { ScopedReads } from './scoped-reads.ts';
import { SessionMirror } from './session-mirror.ts';
import type { ToolServer } from './tool-server.ts';
import { TurnSpend } from './turn-spend.ts';

export interface Program {
  readonly agentId: ExternalAgentId;
  readonly host: ExternalAgentsHost;
}

/** A program's turn on its way. */
export interface ExternalTurn extends OpenRun, Program, Pick<Conversation, 'waiting'> {
  readonly parts: TurnParts;
  readonly params: AgentTurnParams;
  readonly vendor: ExternalVendor;
  /** What the person calls the program. */
  readonly label: string;
  readonly caps: RunCaps;
  /** The person's stop, the budget or the time limit, whichever comes first. */
  readonly deadline: AbortSignal;
  readonly stopAtBudget: () => void;
  /** The turn's own tool servers, as soon as they are there. */
  readonly serverNames: Set<string>;
  readonly mirror: SessionMirror;
  readonly unfinished: UnfinishedReply;
  readonly spend: TurnSpend;
  readonly reads: ScopedReads;
  readonly refusedEdits: RefusedEdit[];
  /** The program said that nobody is signed in to it. */
  signedOut: boolean;
  /** The program's own conversation, once it is open. */
  session: OpenSession | null;
  /** How the input divides, once the tools have been offered. */
  breakdown?: () => InputBreakdown;
  /** What lives for this turn only. */
  server?: ToolServer;
  agent?: StartedAgent;
  folders?: SessionFolders;
}

/** What the program has said and done, as the transcript keeps it; nothing while that is nothing. */
export const replyOf = ({
  run,
  identity,
  mirror,
}: Pick<ExternalTurn, 'run' | 'identity' | 'mirror'>): ThreadMessage | undefined =>
  mirror.parts.length > 0
    ? mirror.message({ runId: run.id, modelRef: identity.modelRef, at: new Date().toISOString() })
    : undefined;

export function externalTurn(
  opened: OpenRun,
  { parts, params, waiting }: Pick<ExternalTurn, 'parts' | 'params' | 'waiting'>,
  { agentId, host }: Program,
): ExternalTurn {
  const { identity, run, setup } = opened;
  const { maxBudgetUsd: budgetUsd, persona, onEvent } = params;
  const vendor = vendorFor(agentId);
  const caps = runCapsFor(persona);
  const overBudget = new AbortController();
  const serverNames = new Set<string>();
  const mirror = new SessionMirror({
    runId: run.id,
    threadId: identity.threadId,
    costIsSessionTotal: vendor.costIsSessionTotal ?? false,
    ownServerOf: (frame) => vendor.ownServerOf(frame, serverNames),
    loadedToolsOf: (frame) => vendor.loadedToolsOf(frame, serverNames),
    onEvent(event) {
      unfinished.grown();
      onEvent?.(event);
    },
  });
  const unfinished = params.store.unfinishedReply(run, () => replyOf({ run, identity, mirror }));
  const pricing = identity.info?.pricing;
  return {
    ...opened,
    parts,
    params,
    waiting,
    agentId,
    host,
    vendor,
    label: EXTERNAL_AGENT_LABELS[agentId].agent,
    caps,
    deadline: AbortSignal.any([setup.signal, overBudget.signal, AbortSignal.timeout(runTimeoutMs(caps))]),
    stopAtBudget: () => overBudget.abort(),
    serverNames,
    mirror,
    unfinished,
    spend: new TurnSpend(vendor, mirror, { costUsd: run.costUsd, ...(pricing && { pricing }), budgetUsd }),
    reads: new ScopedReads(setup.context, host.workspaceRoot, (sentence) => setup.files.warn(sentence)),
    refusedEdits: [],
    signedOut: false,
    session: null,
  };
}
