// The cloud's word on which device runs what: one record for each task and routine, changed only over what was last read.
import { CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import {
  DeviceHold,
  DeviceHoldList,
  type ReleaseDeviceHoldRequest,
  type SetDeviceHoldRequest,
} from '@corvelane/protocol/model/work/holds';
import { cloudFailureKind } from '@corvelane/storage/cloud/failures';
import { type CloudCall, NO_ANSWER, pathText } from '@corvelane/storage/cloud/request';
import type { CloudScope } from '@corvelane/storage/cloud/scope';

/** People wait for some of these answers, and due work for others. */
const PATIENCE_MS = 20_000;

export type HoldChange = Omit<SetDeviceHoldRequest, 'version'>;

export interface HoldServer {
  list(workspaceId: WorkspaceId): Promise<readonly DeviceHold[]>;
  set(workspaceId: WorkspaceId, subjectId: string, change: HoldChange): Promise<DeviceHold>;
  /** Gives up the hold, if this copy of the workspace still has it. */
  release(workspaceId: WorkspaceId, subjectId: string, replicaId: string): Promise<void>;
}

export function holdServer(scope: Pick<CloudScope<never>, 'request'>): HoldServer {
  const at = (workspaceId: WorkspaceId, subjectId?: string): string =>
    `/api/workspaces/${workspaceId}/holds${subjectId === undefined ? '' : `/${pathText(subjectId)}`}`;
  const soon = (call: CloudCall): CloudCall => ({ ...call, signal: AbortSignal.timeout(PATIENCE_MS) });
  return {
    async list(workspaceId) {
      return (await scope.request(at(workspaceId), soon({ method: 'GET' }), DeviceHoldList)).holds;
    },
    set(workspaceId, subjectId, change) {
      const body: SetDeviceHoldRequest = { version: 1, ...change };
      return scope.request(at(workspaceId, subjectId), soon({ method: 'PUT', body }), DeviceHold);
    },
    async release(workspaceId, subjectId, replicaId) {
      const body: ReleaseDeviceHoldRequest = { version: 1, replicaId };
      await scope.request(at(workspaceId, subjectId), soon({ method: 'DELETE', body }), NO_ANSWER);
    },
  };
}

const UNASKED: ReadonlySet<string> = new Set(['unreachable', 'signed_out', 'server_error']);

/** The server did not get to answer. Until it does, this device's own switch decides. */
export function wasUnasked(error: unknown): boolean {
  if (error instanceof DOMException && error.name === 'TimeoutError') return true;
  if (error instanceof CloudRefused && (error.status === 429 || error.status >= 500)) return true;
  return refusalCode(error) === 'rate_limited' || UNASKED.has(cloudFailureKind(error));
}

/** Somebody else changed the record since it was read. */
export const hasChanged = (error: unknown): boolean => refusalCode(error) === 'hold_changed';

const FOR_GOOD: ReadonlySet<string | null> = new Set(['permission_denied', 'not_found', 'workspace_deleted']);

/** The server will never let this device do that. One that would not even read the request has not said so. */
export function isForGood(error: unknown): error is CloudRefused {
  if (!(error instanceof CloudRefused) || error.request) return false;
  const { code, status } = error;
  return code === null ? status >= 400 && status < 500 && status !== 429 : FOR_GOOD.has(code);
}

const refusalCode = (error: unknown): string | null => (error instanceof CloudRefused ? error.code : null);
