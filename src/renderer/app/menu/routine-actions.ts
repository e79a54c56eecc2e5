import type { Engine } from '../engine/engine.ts';
import type { Toasts } from '../engine/toasts.ts';

type Routines = Pick<Engine, 'personas' | 'routineOn' | 'setRoutineEnabled' | 'refreshRoutines'>;

export function routineActions(engine: Routines, toast: Toasts) {
  const agents = () => engine.personas().filter(({ routine }) => routine);
  return {
    /** Whether any routine is on, or off. */
    some: (on: boolean): boolean => agents().some(({ id }) => engine.routineOn(id) === on),

    setAll: async (on: boolean): Promise<void> => {
      try {
        const answers = await Promise.allSettled(agents().map(({ id }) => engine.setRoutineEnabled(id, on)));
        await engine.refreshRoutines();
        const failed = answers.filter(({ status }) => status === 'rejected').length;
        if (!failed) return;
        const count = failed === 1 ? 'One routine' : `${failed} routines`;
        toast.error(`${count} could not be ${on ? 'resumed' : 'paused'}.`);
      } catch (error) {
        console.error('the routines could not be switched', error);
        toast.error('The routines could not be updated.');
      }
    },
  };
}
