import type { Actor, ProfileSettings } from '@corvelane/protocol';

/** Without a name in the profile, the person is called as the system calls its user. */
export function nameAfter({ name }: ProfileSettings, { person, user }: { person: Actor; user: Actor }): void {
  person.displayName = name.trim() || user.displayName;
}
