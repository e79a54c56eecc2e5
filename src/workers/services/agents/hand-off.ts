import type { DispatchHandOff } from '@corvelane/agents/actions/hand-off';
import { RpcError } from '@corvelane/protocol';
import type { Workspace } from '../../workspace/workspace.ts';

/** Who takes on the work that one agent hands to another. */
export function dispatcherOf({ tasks }: Workspace): DispatchHandOff {
  if (tasks.dispatch) return tasks.dispatch;
  throw new RpcError('Work cannot be handed to another agent yet, because there are no tasks.', 'not_available');
}
