import { signal } from '@angular/core';
import type { Actor } from '@corvelane/protocol';

export type Person = ReturnType<typeof person>;

const USER_ID = 'local';

/** Who writes from this window. */
export function person() {
  /** The settings know the person's name. */
  const actorName = signal('You');
  return {
    actorName,
    userId: (): string => USER_ID,
    actor: (): Actor => ({ kind: 'user', id: USER_ID, displayName: actorName() }),
  };
}
