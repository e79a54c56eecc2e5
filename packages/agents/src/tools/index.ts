// The tools that an agent's model may call in one turn.
import { toolFamilyOn, type ToolFamily } from '@corvelane/protocol/model/agents/personas';
import type { ToolSet } from 'ai';
import type { ToolSetOptions } from '../runtime/calls/tool-set-options.ts';
import { askUserTools } from './ask-user.ts';
import { builderTools } from './builder.ts';
import { canvasChanges, canvasReading } from './canvas/index.ts';
import type { ToolContext } from './context.ts';
import { fileChanges, fileReading } from './files/index.ts';
import { INVALID_CALL_NAME, invalidCallTool } from './invalid-call.ts';
import { knowledgeTools } from './knowledge.ts';
import { memoryChanges, memoryReading } from './memory/index.ts';
import { oneByOne } from './one-by-one.ts';
import { ProjectStore } from './projects/store.ts';
import { projectTools } from './projects/tools.ts';
import { providerSearchTools } from './provider-search.ts';
import { memoryEnabled } from './reach/access.ts';
import { settingsTools } from './settings.ts';
import { webTools } from './web/read-url.ts';
import { dispatchTools, type DispatchContext } from './work/dispatch.ts';
import { followUpTools } from './work/follow-ups.ts';
import { previousRunsTools } from './work/previous-runs.ts';
import { subagentTools } from './work/subagents.ts';

export const LOAD_TOOLS_NAME = 'load_tools';

/**
 * Puts the set together by spreading groups, where a condition that fails spreads nothing. The
 * order of the keys follows the order of the spreads and index.test.ts compares it exactly, so
 * moving a line breaks those tests. Where two groups share a name, the later one wins.
 */
export function workspaceTools(context: ToolContext, options: ToolSetOptions): ToolSet {
  const { persona, engine } = context;
  const { subagent, subagents, project, followUps, previousRuns, toolFamilyOverrides: overrides } = options;
  // An override decides in both directions, because ?? lets false through. Only a family without
  // an override falls back to the persona.
  const on = (family: ToolFamily): boolean => overrides[family] ?? toolFamilyOn(persona, family);
  const remembers = memoryEnabled(persona);
  // One wrapper is shared by the project, writing and memory tools of this set. A separate one for
  // each group would no longer tie their calls together.
  const inTurn = oneByOne();

  const reading = { ...fileReading(context), ...canvasReading(context), ...knowledgeTools(context) };
  // Empty for a sub-agent, even when the turn that started it belongs to a project.
  const ofProject = project && !subagent ? inTurn(projectTools({ ...project, store: new ProjectStore(engine) })) : {};
  const invalidCall = { [INVALID_CALL_NAME]: invalidCallTool };
  // A reviewing turn leaves here with reading, memory reading and its project tools, and so gets
  // no writing, web, skill or connector tools, whatever the options hold.
  if (project?.role === 'review' && !subagent) {
    return { ...(on('read') && reading), ...(remembers && memoryReading(context)), ...invalidCall, ...ofProject };
  }

  const dispatching = subagent ? undefined : dispatchContextFor(context, options);
  // A sub-agent keeps the groups that do not test for it: reading, memory reading, web, skill and
  // connector tools, load_tools and the answer to invalid calls. A new group that changes
  // something or speaks to the person needs its own !subagent.
  return {
    ...(on('read') && reading),
    ...(on('write') && !subagent && inTurn({ ...fileChanges(context), ...canvasChanges(context) })),
    ...(remembers && memoryReading(context)),
    ...(remembers && !subagent && inTurn(memoryChanges(context))),
    ...(on('webFetch') && webTools(context)),
    ...(on('webSearch') && providerSearchTools(options)),
    ...(!subagent && askUserTools(context)),
    ...options.skillTools,
    ...options.connectorTools,
    ...(options.loadTools && { [LOAD_TOOLS_NAME]: options.loadTools }),
    ...invalidCall,
    ...(dispatching && dispatchTools(dispatching)),
    ...(subagents && !subagent && subagentTools(subagents)),
    // Whoever runs a project may lack the writing tools, but a read-only turn changes no checklist either.
    ...(overrides.write !== false && ofProject),
    ...(followUps && !subagent && followUpTools(followUps)),
    ...(previousRuns && !subagent && previousRunsTools(previousRuns)),
    ...(options.builder && !subagent && { ...offers(context, options, options.builder), ...settingsTools() }),
  };
}

/**
 * Without personas the builder tools still get a list, an empty one.
 */
const offers = (
  context: ToolContext,
  { personas = [] }: ToolSetOptions,
  { open, skillKeys }: NonNullable<ToolSetOptions['builder']>,
): ToolSet => builderTools({ ...context, personas, skillKeys, offers: { open } });

/** What handing work on needs; nothing for a turn that may not. */
function dispatchContextFor(context: ToolContext, options: ToolSetOptions): DispatchContext | undefined {
  const { personas, dispatch, spawnDepth, ancestorIds, monthSpendUsd, project } = options;
  // Both are needed. An empty list of personas passes this check; only a missing one leaves the
  // dispatch tools out.
  if (!personas || !dispatch) return undefined;
  // Only a coordinator is handed the project's own dispatch; for other roles the field is
  // undefined.
  return {
    ...context,
    personas,
    dispatch,
    spawnDepth,
    ancestorIds,
    monthSpendUsd,
    projectDispatch: project?.role === 'coordinator' ? project.dispatch : undefined,
  };
}
