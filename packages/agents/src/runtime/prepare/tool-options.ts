/*
 * Translates a prepared turn into the options from which its tool set is built. Many features
 * appear as a key only when their condition holds, so the spreads decide what a turn can do.
 * Read-only mode, being a sub-agent and the project role each take features away. The store and
 * the plugin sandbox are asked on the way: a failed look at the month's spending is tolerated,
 * while other failures reject the whole call.
 */
import { parseModelRef } from '@corvelane/protocol/model/agents/models';
import { toolFamilyOn } from '@corvelane/protocol/model/agents/personas';
import { openOfferIn } from '../../actions/offers.ts';
import type { ConnectorTools } from '../../connectors/turn-connectors.ts';
import type { ProviderProfile } from '../../models/profiles.ts';
import { buildsAgents } from '../../prompt/builder-rule.ts';
import { owningPluginIds } from '../../skills/bundle.ts';
import type { LoadedSkill } from '../../skills/loaded-skill.ts';
import type { ToolContext } from '../../tools/context.ts';
import type { ToolSetOptions } from '../calls/tool-set-options.ts';
import type { TurnIdentity } from '../run/run-record.ts';
import type { AgentTurnParams, SpawnSubagent } from '../turn/turn-params.ts';
import type { SkillAccess, TurnParts } from '../turn/turn-parts.ts';
import type { LoadedTools } from './loaded-tools.ts';

/**
 * What `prepareTurn` has settled by the time tools are chosen; `spawn` is null for a sub-agent,
 * which then gets no `subagents` option.
 */
interface PreparedForTools {
  readonly context: ToolContext;
  readonly skills: readonly LoadedSkill[];
  readonly connectorTools: ConnectorTools;
  readonly loadedTools: LoadedTools;
  readonly profile: ProviderProfile | null;
  readonly webOff: boolean;
  readonly spawn: SpawnSubagent | null;
}

export async function toolOptionsOf(
  parts: Pick<TurnParts, 'skillSandboxTools' | 'loadToolsTool'>,
  params: AgentTurnParams,
  identity: TurnIdentity,
  prepared: PreparedForTools,
): Promise<ToolSetOptions> {
  const { readOnly, subagent = false, store, personas, project, previousRuns } = params;
  const { context, skills, connectorTools, loadedTools, profile, webOff, spawn } = prepared;
  const { threadId, info, modelRef } = identity;
  // Prompt sections alone are enough for the `loadTools` option below, even when no tool is
  // deferred.
  const { definitions, promptSections, tools } = connectorTools;
  // The spending is looked up only when personas were passed; otherwise this stays undefined and
  // its key is left out.
  const monthSpendUsd = personas && (await monthSpend(params));
  const dispatch = readOnly ? undefined : dispatchWithPin(params, identity);
  // Undefined without a project and false for the role 'thread'; both spread to nothing below.
  // Restating `role` carries its narrowed type into the new object.
  const runsProject = project && project.role !== 'thread' && { ...project, role: project.role };
  return {
    skillTools: parts.skillSandboxTools(skills, await skillAccess(params, context, skills)),
    connectorTools: tools,
    ...((connectorTools.deferred.size > 0 || promptSections.length > 0) && {
      loadTools: parts.loadToolsTool({ definitions, onLoad: loadedTools.load }),
    }),
    ...(profile && { profile }),
    model: { id: parseModelRef(modelRef)?.modelId ?? modelRef, vendor: info?.vendor },
    toolFamilyOverrides: {
      ...(webOff && { webFetch: false, webSearch: false }),
      ...(readOnly && { write: false, artifacts: false }),
    },
    subagent,
    ...(spawn && { subagents: { spawn, spill: (key, text) => store.writeResult(threadId, key, text) } }),
    ...(personas && { personas }),
    ...(dispatch && { dispatch }),
    spawnDepth: params.spawnDepth ?? 0,
    ancestorIds: [...(params.ancestorIds ?? []), params.persona.id],
    ...(runsProject && {
      project: { folder: runsProject.folder, role: runsProject.role, dispatch: runsProject.dispatch },
    }),
    ...(monthSpendUsd && { monthSpendUsd }),
    ...(holdsBuilderTools(params) && {
      builder: { open: openOfferIn(await store.readMessages(threadId)), skillKeys: fileSkillKeys(params) },
    }),
    ...(params.followUps &&
      setsFollowUps(params) && {
        followUps: { timers: params.followUps, runId: context.runId, threadId, projectId: project?.id },
      }),
    ...(previousRuns && { previousRuns }),
  };
}

/**
 * Also decides whether `toolOptionsOf` reads the thread's messages, which it does to find an open
 * offer.
 */
const holdsBuilderTools = ({ persona, trigger, project }: AgentTurnParams): boolean =>
  buildsAgents({ personaId: persona.id, trigger, inProject: project !== undefined });

function setsFollowUps(params: AgentTurnParams): boolean {
  const { subagent, readOnly, project, followUps, trigger = 'chat', parentThreadId, taskId } = params;
  if (!followUps || subagent || readOnly) return false;
  // In a project the role alone decides, and neither the trigger nor a parent thread is looked at.
  if (project) return project.role === 'coordinator';
  const conversation = trigger === 'chat' || trigger === 'report';
  // Outside a project, only a chat or report thread with no parent and no task qualifies; a
  // missing trigger counts as 'chat'.
  return followUps.conversations && conversation && parentThreadId === undefined && taskId === undefined;
}

/** Work handed on runs on the model that the person chose for this conversation. */
function dispatchWithPin({ dispatch }: AgentTurnParams, { pinned }: TurnIdentity): AgentTurnParams['dispatch'] {
  if (!dispatch || pinned === undefined) return dispatch;
  // The pin is spread last, so it replaces a `modelRef` that the origin already has.
  return (action, origin) => dispatch(action, { ...origin, modelRef: pinned });
}

async function monthSpend({ store, personas = [] }: AgentTurnParams): Promise<ReadonlyMap<string, number> | undefined> {
  try {
    return await store.monthSpendByPersona(personas.map(({ id }) => id));
  } catch (error) {
    console.warn('hand-offs are not warned of low budgets', error);
    // The turn goes on without `monthSpendUsd` in its options.
    return undefined;
  }
}

/**
 * Where no `availableSkills` are passed, the run's own skills stand in for them.
 */
const fileSkillKeys = ({ skills = [], availableSkills = skills }: AgentTurnParams): string[] =>
  availableSkills.map(({ key }) => key);

async function skillAccess(
  { pluginSandbox, persona, readOnly, subagent, project, over }: AgentTurnParams,
  context: ToolContext,
  skills: readonly LoadedSkill[],
): Promise<SkillAccess> {
  // The persona needs the 'write' family, and read-only mode, being a sub-agent or the role
  // 'review' each rule writing out.
  const writable = toolFamilyOn(persona, 'write') && !readOnly && !subagent && project?.role !== 'review';
  const pluginIds = owningPluginIds(skills);
  // Skills that belong to no plugin need no mounts, so the sandbox is not asked and `fetch` stays
  // absent.
  if (!pluginSandbox || pluginIds.length === 0) return { context, writable, over, mounts: [] };
  const { runId, threadId } = context;
  const mounts = await pluginSandbox.mounts({ pluginIds, runId, threadId });
  // The skills of two plugins share a sandbox, and neither may use what only the other was granted.
  const network = pluginIds.length === 1 ? pluginSandbox.fetch(pluginIds) : undefined;
  return { context, writable, over, mounts, fetch: network };
}
