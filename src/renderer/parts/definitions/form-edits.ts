import { computed, inject, linkedSignal, untracked } from '@angular/core';
import type { z } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';

/**
 * What somebody has changed in a form and not saved: only the fields that they changed, over the agent, skill or project
 * as it is now. Another window, an agent or another program may go on with the rest. The device keeps them under the
 * form's name until they are saved or given up.
 */
export function formEdits<Edits extends object>(name: () => string, schema: z.ZodType<Edits>) {
  const engine = inject(EngineService);
  const formName = computed(name); // whatever else it was read from may change while somebody types
  const kept = computed(() => {
    const form = formName();
    return untracked(() => engine.keptForm(form, schema));
  });
  const edits = linkedSignal((): Edits => kept().left ?? ({} as Edits));
  /** The device keeps them no longer; the form still shows them. */
  const forget = (): void => kept().drop();
  return {
    now: edits.asReadonly(),
    add(changes: Edits): void {
      edits.update((before) => ({ ...before, ...changes }));
      kept().keep(edits());
    },
    forget,
    clear(): void {
      forget();
      edits.set({} as Edits);
    },
    /** What was typed after `sent` went out. */
    since: (sent: Edits): Edits =>
      Object.fromEntries(
        Object.entries(edits()).filter(([field, value]) => sent[field as keyof Edits] !== value),
      ) as Edits,
  };
}
