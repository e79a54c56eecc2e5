/*
 * Checks what the schemas for device holds, the switched-on file and shared occurrences accept and
 * refuse. Most cases put a valid value beside one that differs in a single detail, so the refusal
 * can only come from that detail.
 */
import { describe, expect, it } from 'vitest';
import { newCommandId } from '../cloud/cloud-resources.ts';
import { DeviceHold, emptySwitchedOn, HoldSubjectId, SetDeviceHoldRequest, SwitchedOnFile, Untold } from './holds.ts';
import { DeviceOccurrenceRequest, OccurrenceVerdictRequest } from '../cloud/shared-occurrences.ts';

const device = { replicaId: 'r', deviceName: 'Desk' };

it('holds tasks and routines, each by one device', () => {
  expect(['tsk_ab12', 'agt_ab12', 'prj_ab12'].map((id) => HoldSubjectId.safeParse(id).success)).toEqual([
    true,
    true,
    false,
  ]);
  // An instant must be written in UTC with Z; the same form with an offset of +01:00 is refused.
  const hold = (changedAt: string) => DeviceHold.safeParse({ subjectId: 'tsk_a', holder: null, changedAt }).success;
  expect([hold('2026-01-01T10:00:00Z'), hold('2026-01-01T10:00:00+01:00')]).toEqual([true, false]);
  // A device claims with its replica and name alone. The request is strict, so a `userId` sent
  // along fails the whole claim.
  const claim = (holder: object) => SetDeviceHoldRequest.safeParse({ version: 1, holder, expected: null }).success;
  expect([claim(device), claim({ ...device, userId: 'u' })]).toEqual([true, false]);
  expect(Untold.safeParse({ switched: 'on', over: null, from: device }).success).toBe(true);
});

it('reads what is switched on here', () => {
  expect(SwitchedOnFile.parse({ formatVersion: 2 })).toEqual(emptySwitchedOn());
  expect(SwitchedOnFile.safeParse({ formatVersion: 1 }).success).toBe(false);
});

describe('a verdict', () => {
  const sentence = 'requesting changes needs a note';
  it.each([
    [{ verdict: 'approve' }, ''],
    [{ verdict: 'changes', note: ' shorter ' }, 'shorter'],
    [{ verdict: 'changes', note: '  ' }, sentence],
    [{ verdict: 'changes' }, sentence],
  ])('%j: %j', (verdict, outcome) => {
    // An accepted verdict yields its note, a refused one its first message. An approval without a
    // note must therefore parse to an empty note, and a note of blanks is trimmed before it is
    // judged missing.
    const read = OccurrenceVerdictRequest.safeParse({ version: 1, commandId: newCommandId(), ...verdict });
    expect(read.data?.note ?? read.error?.issues[0]?.message).toBe(outcome);
  });
});

it('shares occurrences whose times every device understands', () => {
  const sent = (startedAt: string) => {
    const occurrence = { id: 'occ_a', taskId: 'tsk_a', trigger: 'manual', status: 'running', startedAt, steps: [] };
    return DeviceOccurrenceRequest.safeParse({ version: 1, ...device, occurrence }).error?.issues[0]?.message;
  };
  expect(sent('2026-01-01T10:00:00Z')).toBeUndefined();
  expect(sent('2026-01-01T10:00:00')).toBe('an occurrence carries its times as ISO instants');
});
