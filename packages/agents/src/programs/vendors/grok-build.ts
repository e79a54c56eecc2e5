/*
 * Describes to the rest of the program how this agent is started, set up and understood. Unlike a
 * vendor whose cost runs up over the session, it tells tokens, model calls and cost in the _meta
 * of each answer; one schema reads them, and three functions pass them on to the turn's spending.
 * Tool calls and searches are traced to our servers by the prefix of the tool's name.
 */
import type { PromptResponse } from '@agentclientprotocol/sdk';
import { record, textField, z } from '@corvelane/protocol';
import { ensurePrivateHome } from '../installed/places.ts';
import { childEnv } from '../process/child-env.ts';
import { codeOfFailure, messageOfFailure } from '../session/failures.ts';
import { pickOption } from './options.ts';
import { spaceFolders } from './session-folders.ts';
import { foundTool } from './tool-names.ts';
import type { ExternalVendor, ToolCallFrame } from './vendor.ts';

/**
 * Ten thousand million ticks make a dollar, so 25,000,000 ticks are $0.0025.
 */
const USD_PER_TICK = 1e-10;
const AUTH_REQUIRED = 'auth_required';

/**
 * Absent is fine, but a negative or fractional number fails the whole schema, and then the answer
 * counts as having told nothing.
 */
const count = z.int().min(0).optional();
const PromptSpend = record({
  usage: record({
    inputTokens: count,
    outputTokens: count,
    cachedReadTokens: count,
    cacheCreationTokens: count,
    reasoningTokens: count,
    modelCalls: count,
    costUsdTicks: count,
    costIsPartial: z.boolean().optional(),
  }),
});

const spendOf = ({ _meta }: PromptResponse) => PromptSpend.safeParse(_meta).data?.usage;
const prefixOf = (server: string): string => `${server}__`;

/**
 * Our tools are called through a general one, which shows itself in _meta or in the input; either
 * sign is enough.
 */
const callsFoundTool = ({ _meta, rawInput }: ToolCallFrame): boolean =>
  textField(_meta?.['x.ai/tool'], 'kind') === 'use_tool' || textField(rawInput, 'variant') === 'UseTool';

const Found = record({ results: z.array(record({ tools: z.array(record({ tool_name: z.string() })) })) });

export const grokBuild: ExternalVendor = {
  id: 'grok-build',
  // The executable is run directly, with no adapter between.
  spawn({ executable, paths }) {
    ensurePrivateHome('grok-build', paths);
    return {
      file: executable,
      args: ['agent', 'stdio'],
      env: childEnv('grok-build', { paths }),
      cwd: paths.externalAgentsDir,
    };
  },
  sessionMeta: ({ systemPrompt }) => ({
    systemPromptOverride: systemPrompt,
    // A profile with any further field is replaced by the program's own one, which comes with a shell.
    agentProfile: {
      description: 'Reads through the client and writes only through its own tools.',
      injectDefaultTools: false,
      capabilityMode: 'read-only',
      permissionMode: 'default',
      tools: ['read_file', 'grep', 'list_dir'],
    },
  }),
  sessionFolders: spaceFolders('grok-build'),
  modelConfigId: 'model',
  costFromResponse(answer) {
    const { costUsdTicks, costIsPartial } = spendOf(answer) ?? {};
    // A partial cost would pass for the full one, so it is dropped, and TurnSpend falls back on
    // the mirror's cost or an estimate.
    return costUsdTicks === undefined || costIsPartial ? undefined : costUsdTicks * USD_PER_TICK;
  },
  usageFromResponse(answer) {
    const spend = spendOf(answer);
    // One of the two counts is enough, and the other is then taken as 0. With neither, undefined
    // keeps a row of zeros from being recorded as usage.
    if (spend?.inputTokens === undefined && spend?.outputTokens === undefined) return undefined;
    const { inputTokens, outputTokens, cachedReadTokens, cacheCreationTokens, reasoningTokens } = spend;
    return {
      input: inputTokens ?? 0,
      output: outputTokens ?? 0,
      cacheRead: cachedReadTokens ?? 0,
      cacheWrite: cacheCreationTokens ?? 0,
      ...(reasoningTokens !== undefined && { reasoning: reasoningTokens }),
    };
  },
  // Undefined adds nothing to the turn's count, which stays undefined until some answer tells a
  // number.
  requestsFromResponse: (answer) => spendOf(answer)?.modelCalls,
  permissionOptionFor: (answer, options) =>
    pickOption(answer, options, answer === 'allow' ? ['allow-once'] : ['reject-once']),
  ownServerOf(frame, servers) {
    // The name of the tool that is really meant stands in the input, not in the call's title.
    const name = callsFoundTool(frame) ? textField(frame.rawInput, 'tool_name') : undefined;
    return name === undefined ? null : (foundTool(name, servers, prefixOf)?.server ?? null);
  },
  loadedToolsOf({ rawInput, rawOutput }, servers) {
    const found = textField(rawInput, 'variant') === 'SearchTool' && Found.safeParse(rawOutput).data;
    // Not a search, or one whose output has another form; a search without any of our tools gives
    // an empty list.
    if (!found) return null;
    const names = found.results.flatMap(({ tools }) => tools.map(({ tool_name }) => tool_name));
    // Names that belong to none of our servers drop out here.
    return names.flatMap((name) => foundTool(name, servers, prefixOf) ?? []);
  },
  // The sign may come as the failure's code or only within its message, so both are looked at.
  classify: (failure) =>
    codeOfFailure(failure) === AUTH_REQUIRED || messageOfFailure(failure).includes(AUTH_REQUIRED)
      ? 'auth_missing'
      : null,
};
