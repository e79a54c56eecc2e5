import type { Engine } from '@corvelane/core/engine/engine';
import type { Secrets } from './secrets.ts';
import type { CloudSync, Person, PersonalFolder, Services } from './services.ts';

interface Beside {
  root: string;
  person: () => Person;
  secrets: Secrets;
  engine: Engine;
  sync: CloudSync;
}

/** Lets the person's own folder follow the account. Without it the workspace works all the same. */
export async function openPersonalFolder(services: Services, beside: Beside): Promise<PersonalFolder | null> {
  const { root, person, secrets, engine, sync } = beside;
  try {
    const folder = await services.openPersonalFolder(root, person());
    if (!folder) return null;
    // The sign-in may be another one than when the opening began.
    folder.session(secrets.current.cloudSession);
    secrets.changed.on(() => folder.session(secrets.current.cloudSession));
    folder.engine.events.on((event) => {
      if (event.type === 'cloud.activity') engine.events.emit(event);
      // Windows take it as a sign to ask for both folders, and show what it brings as the workspace's.
      if (event.type === 'cloud.status') engine.events.emit({ type: 'cloud.status', status: sync.status() });
    });
    return folder;
  } catch (error) {
    console.error('the personal folder could not be opened', error);
    return null;
  }
}
