// Which work a person approved to run in the cloud, who starts it, and why it rests.
import type { Registration, RegistrationPauseReason } from '@corvelane/protocol/model/cloud/cloud-registrations';
import { changed, type Cloud, type Person, type Workspace } from './state.ts';

export interface Approval {
  readonly person: Person;
  /** The connector sign-ins that it was approved with. */
  connectorIds: readonly string[];
  registration: Registration;
}

const HOUR = 60 * 60_000;

/** Who starts the work now: the device that holds it, until it lets go or is not heard of for long enough. */
export function schedule(cloud: Cloud, workspace: Workspace, subjectId: string) {
  const isHeld = workspace.holds.get(subjectId)?.holder != null;
  return isHeld
    ? { scheduler: 'device' as const, leaseUntil: cloud.clock.in(cloud.habits.leasesLast), nextFiringAt: null }
    : takenOver(cloud);
}

export const takenOver = (cloud: Cloud) => ({
  scheduler: 'cloud' as const,
  leaseUntil: null,
  nextFiringAt: new Date(Math.ceil(cloud.clock.now().getTime() / HOUR) * HOUR).toISOString(),
});

export function change(cloud: Cloud, workspace: Workspace, approval: Approval, fields: Partial<Registration>): number {
  const { registration } = approval;
  const revision = registration.revision + 1;
  approval.registration = { ...registration, ...fields, revision, updatedAt: cloud.clock.instant() };
  return changed(workspace, { kind: 'registration.changed', registrationId: registration.id });
}

/** The cloud pauses work by itself when what it was approved with is no longer there. */
export function pauseWhere(
  cloud: Cloud,
  person: Person,
  {
    fits,
    reason,
    connectorId = null,
  }: {
    fits: (approval: Approval) => boolean;
    reason: RegistrationPauseReason;
    connectorId?: string | null;
  },
): void {
  for (const workspace of cloud.workspaces.values()) {
    for (const approval of workspace.approvals) {
      if (approval.person !== person || approval.registration.status !== 'approved' || !fits(approval)) continue;
      const paused = { status: 'paused' as const, pauseReason: reason, pausedConnectorId: connectorId };
      change(cloud, workspace, approval, paused);
    }
  }
}
