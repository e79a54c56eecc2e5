/*
 * Gathers what a turn needs before it starts, in steps that build on each other: the switches
 * shape the tool context, the context goes to the prompt, and skills, connector tools and loaded
 * tools end up in the tool options. The context is shared and changes as it goes: source folders
 * are added to it while the prompt reads memories, and again through the sub-agent spawner.
 * Sub-agents start from a trimmed copy of the parent's params, filled in with what this turn has
 * settled.
 */
import type { AgentRun } from '@corvelane/protocol';
import { parseModelRef } from '@corvelane/protocol/model/agents/models';
import { profileById } from '../../models/profiles.ts';
import { previousRunBlock } from '../../prompt/recurring-work.ts';
import { INVALID_CALL_NAME } from '../../tools/invalid-call.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import type { FileSource } from '../attachments/turn-file.ts';
import type { TurnIdentity } from '../run/run-record.ts';
import { subagentSpawner } from '../subagent.ts';
import type { AgentTurnParams, SpawnSubagent } from '../turn/turn-params.ts';
import { connectorsOfTurn, connectorToolsOf } from './connectors.ts';
import { toolContextOf } from './context.ts';
import { skillsOfRun, switchesOfRun } from './conversation-choices.ts';
import { LoadedTools } from './loaded-tools.ts';
import { promptOfTurn } from './prompt.ts';
import { toolOptionsOf } from './tool-options.ts';
import type { TurnSetup } from './turn-setup.ts';

/** Settles what a turn works with. Turns of models and of external agent programs see a conversation the same way. */
export async function prepareTurn(
  runtime: AgentRuntime,
  params: AgentTurnParams,
  identity: TurnIdentity,
  run: AgentRun,
): Promise<TurnSetup> {
  const { parts } = runtime;
  const { engine, store, registry, approvalDecisions: decisions = [] } = params;
  const { threadId, meta, info, modelRef } = identity;
  // A caller without a signal gets one that never aborts, so later steps need not check for a
  // missing one.
  const signal = params.signal ?? new AbortController().signal;
  // Either case also leaves out the block on the previous run, which is then not even fetched.
  const continuing = decisions.length > 0 || params.continueFromTranscript === true;

  const switches = switchesOfRun(params, meta);
  const context = await toolContextOf(params, identity, run, switches);
  const prompt = await promptOfTurn(parts, params, identity, context);
  const skills = skillsOfRun(params, meta?.skillKeys, parts.withBuiltInSkills);
  const connectors = connectorsOfTurn(params, identity);
  const { connectorsOff, webOff } = switches;
  const connectorTools = await connectorToolsOf(parts, params, { identity, run, connectors, connectorsOff });
  // Deferred names stay hidden unless the first list has them; it joins those noted for the thread
  // with those that a parent run hands down.
  const loadedTools = new LoadedTools(
    [...(meta?.loadedTools ?? []), ...(params.loadedTools ?? [])],
    new Set([INVALID_CALL_NAME, ...connectorTools.deferred]),
    { store, threadId },
  );
  const files: FileSource = {
    engine,
    store,
    threadId,
    resolved: new Map(),
    // The run record itself collects the warnings, and its array is made with the first one.
    warn: (sentence) => void (run.warnings ??= []).push(sentence),
    seenFolderNotes: context.seenFolderNotes,
    inputs: info?.inputs,
  };
  const profile = profileById(registry.enabled, parseModelRef(modelRef)?.providerId ?? '');

  const spawn = (): SpawnSubagent =>
    params.spawnSubagent ??
    subagentSpawner(runtime, {
      // A function, so that each call copies the sources and loaded tools as they are by then.
      // `scopeFolders` is null rather than undefined where there is no limit, because
      // `switchesOfRun` would fill undefined from the thread's meta.
      params: () => ({
        ...inheritedFrom(params),
        skills,
        modelRef: identity.pinned,
        parentRunId: run.id,
        spawnDepth: (params.spawnDepth ?? 0) + 1,
        sources: [...context.sources],
        loadedTools: [...loadedTools.names],
        webOff,
        scopeFolders: switches.scopeFolders ?? null,
        signal,
      }),
      addSources: (folders) => folders.forEach((folder) => context.sources.add(folder)),
    });
  const toolOptions = await toolOptionsOf(parts, params, identity, {
    context,
    skills,
    connectorTools,
    loadedTools,
    profile,
    webOff,
    spawn: params.subagent ? null : spawn(),
  });

  return {
    context,
    toolOptions,
    prompt,
    skills,
    connectors,
    connectorTools,
    loadedTools,
    switches,
    files,
    profile,
    decisions,
    continuing,
    previousRun: continuing ? '' : previousRunBlock((await params.previousRuns?.({ limit: 1 }))?.[0]),
    signal,
  };
}

/** A sub-agent gets no connectors, hands nothing on and is not heard. */
function inheritedFrom(params: AgentTurnParams): AgentTurnParams {
  const { persona, engine, registry, store, availableSkills, approvedDomains, readUrlFetch, project } = params;
  const { monthBudgetUsd, maxBudgetUsd, cloudWorkspaceId, approvalSecret, workspaceModelRef, externalAgents } = params;
  // With the role 'thread', `toolOptionsOf` leaves the project options out, while `toolContextOf`
  // still puts the project's folder in the read scope.
  return {
    persona,
    engine,
    registry,
    store,
    availableSkills,
    approvedDomains,
    onApproveDomain: params.onApproveDomain,
    readUrlFetch,
    monthBudgetUsd,
    maxBudgetUsd,
    cloudWorkspaceId,
    approvalSecret,
    workspaceModelRef,
    externalAgents,
    project: project && { ...project, role: 'thread', dispatch: undefined, reviewOf: undefined },
    prompt: '',
  };
}
