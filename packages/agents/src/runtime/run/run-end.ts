import type { AgentRun } from '@corvelane/protocol';
import type { RunEndOptions } from '../../threads/meta-changes.ts';
import { prefixesOf } from '../prepare/connectors.ts';
import type { TurnSetup } from '../prepare/turn-setup.ts';
import type { RunMeter } from './run-meter.ts';
import { noteWhatItDid } from './run-record.ts';
import { wasTakenOver } from '../turn/taken-over.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';

/** Stores how a run ended, and what its conversation keeps of it. */
export async function endRun(
  params: AgentTurnParams,
  setup: TurnSetup,
  run: AgentRun,
  meter: RunMeter | undefined,
): Promise<void> {
  const { store } = params;
  const inputBreakdown = meter?.breakdown(prefixesOf(setup.connectors));
  if (inputBreakdown) run.inputBreakdown = inputBreakdown;
  run.endedAt = new Date().toISOString();
  noteWhatItDid(run, setup.context, setup.connectorTools.needsReconnect);
  if (wasTakenOver(setup.signal)) return;
  await store.writeRun(run);
  await store.recordRunEnd(run, {
    ...runEndOptions(params, setup, run),
    promptConnectorIds: meter?.sentAnything ? setup.connectorTools.blockConnectorIds : undefined,
    lastRequestInput: meter?.lastRequestInput,
  });
}

export function runEndOptions(params: AgentTurnParams, setup: TurnSetup, run: AgentRun): RunEndOptions {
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
    seenFolderNotes: [...context.seenFolderNotes],
    memory: prompt.memory,
  };
}
