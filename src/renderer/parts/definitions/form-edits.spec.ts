import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { record, z } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { formEdits } from './form-edits.ts';

const Agent = record({ name: z.string(), skills: z.array(z.string()) });
type Agent = z.infer<typeof Agent>;

/** The form of an agent that others change as well. */
function open(kept = new Map<string, unknown>()) {
  const keptForm = (name: string, schema: z.ZodType) => ({
    left: schema.safeParse(kept.get(name)).data ?? null,
    keep: (edits: unknown) => kept.set(name, edits),
    drop: () => kept.delete(name),
  });
  TestBed.resetTestingModule().configureTestingModule({
    providers: [{ provide: EngineService, useValue: { keptForm } }],
  });
  const id = signal('new');
  const saved = signal<Agent>({ name: 'Scout', skills: ['maps'] });
  const edits = TestBed.runInInjectionContext(() => formEdits<Agent>(id, Agent.partial(), saved));
  return { id, saved, edits, kept };
}

test('what others add while somebody types is in the form, and is saved with it', () => {
  const { saved, edits, kept } = open();
  edits.add({ skills: ['maps', 'knots'] });
  saved.set({ name: 'Ranger', skills: ['maps', 'birds'] });
  expect(edits.form()).toEqual({ name: 'Ranger', skills: ['maps', 'knots', 'birds'] });
  expect(open(kept).edits.form().skills).toEqual(['maps', 'knots']);
});

test('what an earlier version kept is still in the form', () => {
  const { edits } = open(new Map([['new', { name: 'Ranger' }]]));
  expect(edits.form()).toEqual({ name: 'Ranger', skills: ['maps'] });
});

test('what is typed while the form is being saved is all that is left afterwards', () => {
  const { id, saved, edits, kept } = open();
  edits.add({ name: 'Ranger', skills: ['maps', 'knots'] });
  const sent = edits.send();
  edits.add({ skills: ['knots'] });
  edits.carry(() => id.set('agt_1'));
  saved.set({ ...sent, skills: [...sent.skills, 'birds'] });
  edits.settle(sent);
  expect(edits.now()).toEqual({ skills: ['knots', 'birds'] });
  expect([...kept.keys()]).toEqual(['agt_1']);

  saved.set(edits.send());
  edits.settle(edits.form());
  expect([edits.now(), kept.size]).toEqual([{}, 0]);
});
