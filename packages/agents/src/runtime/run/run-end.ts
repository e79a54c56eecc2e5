/*
 * Completes the run's record in memory, then writes it and passes the thread store the state in
 * which the turn ended. The breakdown of the input, the end time and what the tools touched all go
 * onto `run` before the first write, so anything added to the record belongs above that line. The
 * figures may be undefined, and the end is stored without them then.
 */
import type { AgentRun, InputBreakdown } from '@corvelane/protocol';
import type { RunEndOptions } from '../../threads/metas/meta-changes.ts';
import { prefixesOf } from '../prepare/connectors.ts';
import type { TurnSetup } from '../prepare/turn-setup.ts';
import { wasTakenOver } from '../turn/taken-over.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';
import type { ConnectorPrefix } from './input-breakdown.ts';
import { noteWhatItDid } from './run-record.ts';

/** What a run's end stores of its requests. */
interface RunFigures {
  readonly sentAnything: boolean;
  readonly lastRequestInput: number | undefined;
  breakdown(connectors: readonly ConnectorPrefix[]): InputBreakdown | undefined;
}

/** Stores how a run ended, and what its conversation keeps of it. */
export async function endRun(
  params: AgentTurnParams,
  setup: TurnSetup,
  run: AgentRun,
  figures: RunFigures | undefined,
): Promise<void> {
  const { store } = params;
  // Undefined without figures, and also when they have no breakdown to give. The guard below then
  // leaves the record without the key.
  const inputBreakdown = figures?.breakdown(prefixesOf(setup.connectors));
  if (inputBreakdown) run.inputBreakdown = inputBreakdown;
  run.endedAt = new Date().toISOString();
  noteWhatItDid(run, setup.context, setup.connectorTools.needsReconnect);
  // A run that was taken over returns before both writes: `run` is filled in for the caller, but
  // nothing of it is stored from here.
  if (wasTakenOver(setup.signal)) return;
  await store.writeRun(run);
  await store.recordRunEnd(run, {
    ...runEndOptions(params, setup, run),
    promptConnectorIds: figures?.sentAnything ? setup.connectorTools.blockConnectorIds : undefined,
    lastRequestInput: figures?.lastRequestInput,
  });
}

/**
 * Sets are spread into arrays, so later changes to the turn's sets do not reach the options.
 * `scopeFolders` stays undefined when the switches hold none, which differs from an empty list.
 */
function runEndOptions(params: AgentTurnParams, setup: TurnSetup, run: AgentRun): RunEndOptions {
  const { context, connectors, skills, switches, loadedTools, prompt } = setup;
  return {
    title: run.title,
    runModelRef: params.modelRef,
    skillKeys: skills.map(({ key }) => key),
    connectorIds: connectors.grants.map(({ connector }) => connector.id),
    connectorsOff: [...switches.connectorsOff],
    webOff: switches.webOff,
    scopeFolders: switches.scopeFolders && [...switches.scopeFolders],
    loadedTools: [...loadedTools.names],
    partialReads: [...context.partialReads],
    knownTexts: context.knownTexts.digests(),
    seenFolderNotes: [...context.seenFolderNotes],
    memory: prompt.memory,
  };
}
