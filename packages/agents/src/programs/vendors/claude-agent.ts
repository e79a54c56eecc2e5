/*
 * Describes to the rest of the program how this agent is started, set up and understood. spawn and
 * sessionMeta shape what goes in; the other functions read what comes back: tool calls are traced
 * to our servers by their prefixed names, and failures are sorted by their wording. It keeps no
 * state, so each answer depends on the arguments alone.
 */
import { record, textField, z } from '@corvelane/protocol';
import { childEnv } from '../process/child-env.ts';
import { internalErrorDetail } from '../session/failures.ts';
import { pickOption } from './options.ts';
import { spaceFolders } from './session-folders.ts';
import { foundTool } from './tool-names.ts';
import type { ExternalVendor, ToolCallFrame } from './vendor.ts';

const TOOL_SEARCH = 'ToolSearch';
/** It reads by itself. Through its search it loads the definitions of our tools, which it gets no other way. */
const OWN_TOOLS = ['Read', 'Glob', 'Grep', TOOL_SEARCH];

/**
 * Tool names carry their server in front: `make` of linear is mcp__linear__make.
 */
const prefixOf = (server: string): string => `mcp__${server}__`;
const toolNameIn = ({ _meta }: ToolCallFrame): string | undefined => textField(_meta?.['claudeCode'], 'toolName');

const Found = z.array(record({ type: z.literal('tool_reference'), tool_name: z.string() }));

export const claudeAgent: ExternalVendor = {
  id: 'claude-agent',
  // Node runs the adapter, which learns of the real executable through the environment.
  spawn: ({ executable, adapterEntry, paths, nodeExecPath }) => ({
    file: nodeExecPath,
    args: adapterEntry ? [adapterEntry] : [],
    env: childEnv('claude-agent', { executable, paths }),
    cwd: paths.externalAgentsDir,
  }),
  sessionMeta: ({ systemPrompt, maxSteps, modelId = 'default' }) => ({
    systemPrompt,
    claudeCode: {
      options: {
        tools: OWN_TOOLS,
        // Neither the program's settings files nor the servers of the person's vendor account.
        settingSources: [],
        strictMcpConfig: true,
        maxTurns: maxSteps,
        permissionMode: 'default',
        ...(modelId !== 'default' && { model: modelId }),
      },
    },
  }),
  sessionFolders: spaceFolders('claude-agent'),
  modelConfigId: 'model',
  costIsSessionTotal: true,
  // For a yes only the single-use option is named, so that the next call asks again.
  permissionOptionFor: (answer, options) =>
    pickOption(answer, options, answer === 'allow' ? ['allow-once'] : ['reject']),
  ownServerOf: (frame, servers) => foundTool(toolNameIn(frame) ?? '', servers, prefixOf)?.server ?? null,
  loadedToolsOf(frame, servers) {
    // The title stands in where _meta names no tool. Null means that this was no readable search
    // result; a search that found none of our tools gives an empty list instead.
    const found = (toolNameIn(frame) ?? frame.title) === TOOL_SEARCH && Found.safeParse(frame.rawOutput).data;
    return found ? found.flatMap(({ tool_name }) => foundTool(tool_name, servers, prefixOf) ?? []) : null;
  },
  classify(failure, stopReason) {
    const detail = internalErrorDetail(failure);
    // The turn limit comes as a failure that only its sentence tells apart.
    if (detail && /maximum number of turns/i.test(detail)) return 'step_limit';
    if (detail && saysUsageLimit(detail)) return 'plan_limit';
    // Without a telling sentence the stop reason decides; null leaves the failure unclassified
    // here.
    return stopReason === 'max_turn_requests' ? 'step_limit' : null;
  },
};

/**
 * Matched from the first character and with exact case, so a sentence that merely quotes one of
 * these does not count.
 */
const USAGE_LIMIT_PREFIXES = [
  "You've hit your",
  "You've reached your",
  "You're out of usage credits",
  'Your org is out of usage · add funds to continue',
  'Your org is out of usage · contact your admin',
  "Your seat type doesn't include usage credits",
  "Your seat type doesn't include usage",
  'Your usage allocation has been disabled by your admin',
  "Your group's usage limit is set to $0",
  'Fable 5 requires usage credits',
  "You're out of extra usage",
  "Your seat type doesn't include extra usage",
];
const ALLOWANCE = /\b(?:limits?|usage|credits)\b/i;

function saysUsageLimit(detail: string): boolean {
  const opening = USAGE_LIMIT_PREFIXES.find((prefix) => detail.startsWith(prefix));
  if (opening === undefined) return false;
  // Most openings name the allowance themselves and suffice. "You've hit your" does not, so the
  // rest must: "You've hit your usage limit" counts, "You've hit your rate limit" does not.
  return ALLOWANCE.test(opening) || (ALLOWANCE.test(detail) && !/\brate limits?\b/i.test(detail));
}
