import type { Persona, TemplateInstallPreview, TemplateSchedule, TemplateWrite } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { initialInstallSettings, schedulesForCloud, startPage } from './install-plan.ts';

const write = (kind: TemplateWrite['kind'], target: string, outcome: TemplateWrite['outcome'] = 'new') => ({
  kind,
  target,
  outcome,
});

test.each([
  ['/home/ada/Prices/', 'Prices'],
  ['C:\\Templates\\Prices', 'Prices'],
  ['/', ''],
])('the template in %s goes to the folder "%s"', (path, destination) => {
  expect(initialInstallSettings({ source: { kind: 'local', path }, entry: null })).toEqual({ destination, asks: {} });
});

const start = write('page', 'Prices/Start here.md');
const error = 'The disk is full.';
test.each([
  ['was written', [start], { written: [start] }, true],
  ['was there before', [{ ...start, outcome: 'keeps' as const }], { written: [], error }, true],
  ['was not reached', [start], { written: [], error }, false],
  ['is none of the template', [write('page', 'Start here.md')], { written: [] }, false],
])('a first page that %s', (_, writes, result, opens) => {
  const template = { destination: 'Prices' } as TemplateInstallPreview['template'];
  expect(startPage({ template, writes }, result)).toBe(opens ? 'Prices/Start here.md' : null);
});

test('the cloud is offered what the template has brought', () => {
  const buyer = { id: 'agt_a', name: 'Buyer' } as Persona;
  const tasks = [
    { id: 'tsk_a', name: 'Compare offers', agent: 'agt_a' },
    { id: 'tsk_b', name: 'Buyer' },
  ];
  const schedule = (kind: TemplateSchedule['kind'], name: string) => ({ kind, name }) as TemplateSchedule;
  const schedules = [schedule('agent', 'Buyer'), schedule('task', 'Compare offers'), schedule('agent', 'Seller')];
  expect(schedulesForCloud(schedules, { personas: [buyer], tasks })).toEqual([
    { subject: { kind: 'routine', subjectId: 'agt_a' }, name: 'Buyer', persona: buyer },
    { subject: { kind: 'task', subjectId: 'tsk_a' }, name: 'Compare offers', persona: buyer },
  ]);
});
