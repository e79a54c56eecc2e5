// Work that another device or the cloud does is not on here, yet must not look switched off.
import type { Persona, Registration, RoutineStatus, RunsWhere, Task } from '@corvelane/protocol';

const isOnElsewhere = (runsWhere?: RunsWhere): boolean => runsWhere?.kind === 'other_device' && !runsWhere.offUnsent;

export const liveRegistration = (registrations: readonly Registration[], subjectId: string): Registration | null =>
  registrations.find((entry) => entry.subjectId === subjectId && entry.status !== 'ended') ?? null;

/** Null: the registrations are not known yet. Until then the cloud is taken to do what it was given. */
export function onInTheCloud(registrations: readonly Registration[] | null, subjectId: string): boolean {
  if (!registrations) return true;
  return liveRegistration(registrations, subjectId)?.status === 'approved';
}

export const asTheWorkspaceHasIt = <T extends Task>(task: T, runsWhere?: RunsWhere): T =>
  !task.enabled && isOnElsewhere(runsWhere) ? { ...task, enabled: true } : task;

export function asTheCloudHasIt<T extends Task>(task: T, registrations: readonly Registration[] | null): T {
  if (!task.cloud) return task;
  const enabled = onInTheCloud(registrations, task.id);
  return enabled === task.enabled ? task : { ...task, enabled };
}

export function routineAsShown(
  routine: RoutineStatus,
  agent: Persona | undefined,
  registrations: readonly Registration[] | null,
): RoutineStatus {
  const inCloud = agent?.routine?.cloud === true;
  if (!inCloud && !isOnElsewhere(routine.runsWhere)) return routine;
  const on = !inCloud || onInTheCloud(registrations, routine.agentId);
  return { ...routine, on, enabled: on && agent?.active !== false };
}
