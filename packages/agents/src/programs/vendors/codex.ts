import { isObject, textField } from '@corvelane/protocol';
import { ensurePrivateHome } from '../installed/places.ts';
import { childEnv } from '../process/child-env.ts';
import { pickOption } from './options.ts';
import { scratchFolder } from './session-folders.ts';
import { foundTool } from './tool-names.ts';
import type { ExternalVendor } from './vendor.ts';

const AUTH_REQUIRED = -32000;

const errorInfoOf = (failure: unknown): unknown => {
  const data = isObject(failure) ? failure['data'] : undefined;
  return isObject(data) ? data['codexErrorInfo'] : undefined;
};

export const codex: ExternalVendor = {
  id: 'codex',
  spawn({ executable, adapterEntry, paths, nodeExecPath, systemPrompt = '' }) {
    ensurePrivateHome('codex', paths);
    // It takes its instructions nowhere else. Its own ways to the web and to this computer's files would pass by our
    // tools and their checks: even a shell that may not write reads everything.
    const features = { apps: false, shell_tool: false, view_image: false };
    const config = { developer_instructions: systemPrompt, web_search: 'disabled', features };
    return {
      file: nodeExecPath,
      args: adapterEntry ? [adapterEntry] : [],
      env: childEnv('codex', { executable, paths, extra: { CODEX_CONFIG: JSON.stringify(config) } }),
      cwd: paths.externalAgentsDir,
    };
  },
  sessionMeta: () => null,
  // A session may write wherever its folders point, so they never point into the workspace.
  sessionFolders: scratchFolder('codex'),
  modelConfigId: 'model',
  retellsRefusedEdits: true,
  permissionOptionFor: (answer, options) =>
    pickOption(answer, options, answer === 'allow' ? ['allow_once'] : ['decline', 'cancel']),
  ownServerOf({ _meta, title, rawInput }, servers) {
    if (_meta?.['is_mcp_tool_call'] === true) {
      return foundTool(title ?? '', servers, (server) => `mcp.${server}.`)?.server ?? null;
    }
    const asked = _meta?.['is_mcp_tool_approval'] === true ? textField(rawInput, 'serverName') : undefined;
    return asked !== undefined && servers.has(asked) ? asked : null;
  },
  // Its sessions hold every definition from the start.
  loadedToolsOf: () => null,
  classify(failure) {
    const info = errorInfoOf(failure);
    if (info === 'usageLimitExceeded') return 'plan_limit';
    const [reason] = isObject(info) ? Object.values(info) : [];
    const refused = info === 'unauthorized' || (isObject(reason) && reason['httpStatusCode'] === 401);
    return refused || (isObject(failure) && failure['code'] === AUTH_REQUIRED) ? 'auth_missing' : null;
  },
  failureDetail: (failure) =>
    errorInfoOf(failure) === 'usageLimitExceeded' && isObject(failure)
      ? (textField(failure['data'], 'message') ?? null)
      : null,
};
