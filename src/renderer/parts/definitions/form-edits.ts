import { computed, inject, linkedSignal, untracked } from '@angular/core';
import { record, z } from '@corvelane/protocol';
import { isSame, typedOver } from '@corvelane/protocol/util/typed-over';
import { EngineService } from '../../app/engine/engine-service.ts';

/**
 * What somebody has changed in a form and not saved: only what they changed, over the agent, skill, project or task as it
 * is now. Another window, an agent or another program may go on with the rest. The device keeps the changes under the
 * form's name until they are saved or given up.
 */
export function formEdits<Form extends object>(
  name: () => string,
  schema: z.ZodType<Partial<Form>>,
  saved: () => Form,
) {
  const engine = inject(EngineService);
  /** Each field that was changed, and as it was saved then. */
  const Edits = record({ typed: schema, began: schema });
  /** Earlier versions kept what was typed alone. */
  const Kept = z.union([Edits, schema.transform((typed) => ({ typed, began: {} }))]);
  const formName = computed(name); // whatever else it was read from may change while somebody types
  const kept = computed(() => {
    const form = formName();
    return untracked(() => engine.keptForm<z.infer<typeof Edits>>(form, Kept));
  });
  const edits = linkedSignal((): z.infer<typeof Edits> => kept().left ?? { typed: {}, began: {} });
  const form = computed(() => {
    const { typed, began } = edits();
    return typedOver<Partial<Form>>(began, typed, saved()) as Form;
  });
  const keep = (typed: Partial<Form>, began: Partial<Form>): void => {
    edits.set({ typed, began });
    kept().keep(edits());
  };
  /** As if all that is typed had been typed now. */
  const renew = (): void => {
    const { typed } = edits();
    keep(fieldsOf(form(), typed), fieldsOf(saved(), typed));
  };
  /** The device keeps them no longer; the form still shows them. */
  const forget = (): void => kept().drop();
  const clear = (): void => {
    forget();
    edits.set({ typed: {}, began: {} });
  };

  return {
    form,
    /** The changed fields, as they were typed. */
    now: computed(() => edits().typed),
    add(changes: Partial<Form>): void {
      const { typed, began } = edits();
      keep({ ...typed, ...changes }, { ...began, ...fieldsOf(saved(), changes) });
    },
    /** The form as it goes out to be saved. */
    send(): Form {
      renew();
      return form();
    },
    /** For when `sent` was saved, and the form has read what came of it: only what was typed since then is left. */
    settle(sent: Form): void {
      const since = Object.entries(edits().typed).filter(([field, value]) => !isSame(value, sent[field as keyof Form]));
      if (!since.length) return clear();
      const typed = Object.fromEntries(since) as Partial<Form>;
      edits.set({ typed, began: fieldsOf(sent, typed) });
      renew();
    },
    /** The form has another name after `rename`, and goes on. */
    carry(rename: () => void): void {
      const { typed, began } = edits();
      forget();
      rename();
      if (Object.keys(typed).length) keep(typed, began);
    },
    forget,
    clear,
  };
}

/** Of a form, the fields that `changes` name. */
const fieldsOf = <Form extends object>(form: Form, changes: Partial<Form>): Partial<Form> =>
  Object.fromEntries(Object.entries(form).filter(([field]) => field in changes)) as Partial<Form>;
