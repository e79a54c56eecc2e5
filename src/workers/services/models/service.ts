/*
 * Connects the model lists to the engine: changed secrets start a new discovery, found models are
 * announced as events, and windows ask through the handlers.
 */
import { discoverModels } from '@corvelane/agents/models/lists/discovery';
import type { Service } from '../../workspace/workspace.ts';
import { Models } from './models.ts';

/** Which models there are, and whether a provider answers. */
export const modelsBy = (discover: typeof discoverModels): Service<Models> => ({
  async start({ engine, secrets, programs }) {
    const models = new Models({
      secrets,
      discover,
      externalCatalogs: (disabled) => programs.catalogs(disabled),
      onDiscovered: (providerId) => engine.events.emit({ type: 'models.changed', providerId }),
    });
    // Not awaited by its callers, so startup does not wait for providers to answer. The catch
    // keeps a failed round from becoming an unhandled rejection.
    const lookAgain = (): void => {
      models.accessChanged().catch((error: unknown) => console.error('the models could not be listed', error));
    };
    secrets.changed.on(lookAgain);
    lookAgain();
    // Awaited, so settings and agent catalogs are in place before anyone gets the service.
    await models.settingsChanged(engine.root);
    return models;
  },
  handlers: ({ models }) => ({
    'model.catalog': () => ({ catalogs: models.registry.catalogs() }),
    'model.catalog.all': () => ({ catalogs: models.registry.allCatalogs() }),
    'provider.test': ({ profileId }) => models.test(profileId),
  }),
});

export const models = modelsBy(discoverModels);
