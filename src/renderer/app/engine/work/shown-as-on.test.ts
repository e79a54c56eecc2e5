import type { Persona, Registration, RoutineStatus, RunsWhere, Task } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { asTheCloudHasIt, asTheWorkspaceHasIt, routineAsShown } from './shown-as-on.ts';

const elsewhere: RunsWhere = { kind: 'other_device', deviceName: 'Studio' };
const registered = (status: string) =>
  [
    { subjectId: 'tsk_1', status },
    { subjectId: 'agt_1', status },
  ] as Registration[];

test.each([
  ['before the cloud was asked', null, true],
  ['without a registration', [], false],
  ['with an ended one', registered('ended'), false],
  ['approved', registered('approved'), true],
  ['paused', registered('paused'), false],
])('a cloud task %s', (_when, registrations, enabled) => {
  const task = { id: 'tsk_1', cloud: true, enabled: !enabled } as Task;
  expect(asTheCloudHasIt(task, registrations).enabled).toBe(enabled);
});

test.each([
  [elsewhere, true],
  [{ ...elsewhere, offUnsent: true } as RunsWhere, false],
  [{ kind: 'nowhere' } as RunsWhere, false],
  [undefined, false],
])('a task that is off here and runs on %o', (runsWhere, enabled) => {
  expect(asTheWorkspaceHasIt({ enabled: false } as Task, runsWhere).enabled).toBe(enabled);
});

test.each([
  [{ runsWhere: elsewhere }, {}, true, true],
  [{ runsWhere: elsewhere }, { active: false }, true, false],
  [{}, {}, false, false],
  [{}, { routine: { cloud: true } }, true, true],
  [{}, { routine: { cloud: true }, active: false }, true, false],
])('the routine %o of the agent %o', (routine, agent, on, enabled) => {
  const off = { agentId: 'agt_1', on: false, enabled: false, ...routine } as RoutineStatus;
  expect(routineAsShown(off, agent as Persona, registered('approved'))).toMatchObject({ on, enabled });
});
