/*
 * Connects the registrations to the workspace and to the windows. News from the cloud, and the
 * cloud coming back into reach, both become the same event, and the handlers pass their requests
 * to the one object made at the start.
 */
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Service } from '../../../workspace/workspace.ts';
import { CloudRegistrations } from './registrations.ts';

/** What runs in the cloud instead of on a device. */
export const registrations: Service<CloudRegistrations> = {
  start(workspace, ending) {
    const { engine, cloud } = workspace;
    const created = new CloudRegistrations(workspace);
    const changed = (): void => engine.events.emit({ type: 'registrations.changed' });
    ending.add('the news of registrations', cloud.changed.registrations.on(changed));
    // Windows list them again, which also tells the cloud what it is still owed.
    ending.add('registrations after a time without the cloud', cloud.reachable.on(changed));
    return created;
  },
  handlers: ({ registrations: cloudWork }) => ({
    'registration.terms': (subject) => inCloud(() => cloudWork.terms(subject)),
    'registration.approve': ({ timezone, fireNow, ...subject }) =>
      inCloud(async () => ({ registration: await cloudWork.approve(subject, timezone, fireNow) })),
    'registration.list': () => inCloud(async () => ({ registrations: await cloudWork.list() })),
    'registration.end': async ({ takeBack, ...subject }) => {
      // Taking back frees the page at once and leaves the cloud for later. A plain end fails when
      // the cloud does, and the mark stays.
      await inCloud(() => (takeBack ? cloudWork.takeBack(subject) : cloudWork.end(subject)));
      return {};
    },
  }),
};
