import { CLOUD_NOT_RUNNING, NOT_IN_CLOUD, SIGNED_OUT } from '@corvelane/protocol/ipc/refusal-codes';
import { RpcError } from '@corvelane/protocol/ipc/rpc-error';
import { type CloudCredential, CloudRefused, SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import { parseModelRef } from '@corvelane/protocol/model/agents/models';
import { CloudKeyProvider, type WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import type { z } from '@corvelane/protocol/util/schema';
import { cloudProviderKeysApi } from './account-api.ts';
import { cloudFailureKind } from './failures.ts';
import { type CloudCall, cloudRequest } from './request.ts';

export interface CloudScopeDeps<Session extends CloudCredential> {
  /** Null while nobody is signed in. */
  session: () => Session | null;
  /** The cloud workspace that the folder follows, if any. */
  workspaceId: () => WorkspaceId | null;
}

/** Who pays for a run in the cloud. */
export type Funding = { funding: 'byok'; provider: CloudKeyProvider } | { funding: 'corvelane' };

/** Whether anybody is signed in and what the folder follows, asked afresh for every request. */
export class CloudScope<Session extends CloudCredential> {
  readonly #deps: CloudScopeDeps<Session>;
  constructor(deps: CloudScopeDeps<Session>) {
    this.#deps = deps;
  }

  signedIn(): Session {
    const session = this.#deps.session();
    if (!session) throw new SessionRefused();
    return session;
  }

  follows(): boolean {
    return this.#deps.workspaceId() !== null;
  }

  workspace(): WorkspaceId {
    const id = this.#deps.workspaceId();
    if (id === null) throw notInCloud();
    return id;
  }

  required(): { session: Session; workspaceId: WorkspaceId } {
    return { session: this.signedIn(), workspaceId: this.workspace() };
  }

  /** For reads that simply know nothing while the cloud is out of the question. */
  current(): { session: Session; workspaceId: WorkspaceId } | null {
    const session = this.#deps.session();
    const workspaceId = this.#deps.workspaceId();
    return session && workspaceId !== null ? { session, workspaceId } : null;
  }

  async request<Schema extends z.ZodType>(path: string, call: CloudCall, schema: Schema): Promise<z.output<Schema>> {
    return cloudRequest(this.signedIn(), path, call, schema);
  }

  async funding(modelRef: string): Promise<Funding> {
    const keys = await cloudProviderKeysApi(this.signedIn()).list();
    const provider = CloudKeyProvider.safeParse(parseModelRef(modelRef)?.providerId).data;
    return provider && keys.some((key) => key.provider === provider)
      ? { funding: 'byok', provider }
      : { funding: 'corvelane' };
  }
}

export const notInCloud = (): RpcError =>
  new RpcError('This has not reached the cloud yet. Try again in a moment.', NOT_IN_CLOUD);
export const cloudNotRunning = (): RpcError =>
  new RpcError(
    'This is set to run in the cloud but is not approved there. Approve it again, or turn Run in the cloud off to run it on this device.',
    CLOUD_NOT_RUNNING,
  );

/** Does the cloud's part of a window's request, and fails in words that the window knows. */
export async function inCloud<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  try {
    return await call();
  } catch (error) {
    const kind = cloudFailureKind(error);
    if (kind === 'signed_out') throw new RpcError('you are signed out', SIGNED_OUT);
    if (kind === 'unreachable') throw new RpcError('Corvelane Cloud could not be reached', 'cloud_unreachable');
    throw error instanceof CloudRefused && error.code ? new RpcError(error.message, error.code) : error;
  }
}
