// What a program may do by itself: next to nothing. It changes the workspace through the turn's own tools alone.
import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk';
import { textField } from '@corvelane/protocol';
import { domainApproved } from '@corvelane/protocol/model/network/approved-domains';
import { domainOf } from '@corvelane/protocol/model/network/domains';
import { isNear } from '@corvelane/storage';
import { PermissionOptionError } from '../vendors/options.ts';
import type { ExternalVendor, PermissionAnswer, ToolCallFrame } from '../vendors/vendor.ts';

const EDIT_KINDS: ReadonlySet<string> = new Set(['edit', 'delete', 'move']);

export interface RefusedEdit {
  readonly kind: string;
  readonly path: string | null;
  readonly title: string;
}

interface PermissionContext {
  readonly vendor: Pick<ExternalVendor, 'permissionOptionFor'>;
  readonly approvedDomains: readonly string[];
  /** The turn's own server that a call is for. */
  ownServerOf(frame: ToolCallFrame): string | null;
  /** The same by what the program told of the call before. */
  ownServerOfCall(toolCallId: string): string | null;
  readonly onRefusedEdit?: (edit: RefusedEdit) => void;
}

type ToolCall = RequestPermissionRequest['toolCall'];

export async function answerPermission(
  { toolCall, options, _meta }: RequestPermissionRequest,
  context: PermissionContext,
): Promise<RequestPermissionResponse> {
  const frame = { ...toolCall, _meta: { ..._meta, ...toolCall._meta } };
  const own = context.ownServerOf(frame) ?? context.ownServerOfCall(toolCall.toolCallId);
  const answer: PermissionAnswer = own !== null || (await readsApprovedPage(toolCall, context)) ? 'allow' : 'refuse';
  const { kind, title } = toolCall;
  if (answer === 'refuse' && kind && EDIT_KINDS.has(kind)) {
    context.onRefusedEdit?.({ kind, path: editPath(toolCall), title: title ?? '' });
  }
  try {
    return { outcome: { outcome: 'selected', optionId: context.vendor.permissionOptionFor(answer, options) } };
  } catch (error) {
    if (!(error instanceof PermissionOptionError)) throw error;
    return { outcome: { outcome: 'cancelled' } };
  }
}

/** Pages of this computer and its network are read with our own tool alone, which asks the person. */
async function readsApprovedPage(
  { kind, rawInput }: ToolCall,
  { approvedDomains }: PermissionContext,
): Promise<boolean> {
  const domain = kind === 'fetch' ? domainOf(textField(rawInput, 'url') ?? '') : null;
  return domain !== null && domainApproved(domain, approvedDomains) && !(await isNear(domain));
}

/** The file that a call is about. */
function editPath({ locations, rawInput }: Pick<ToolCall, 'locations' | 'rawInput'>): string | null {
  return locations?.[0]?.path || textField(rawInput, 'path') || textField(rawInput, 'file_path') || null;
}
