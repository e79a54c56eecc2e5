import { signal } from '@angular/core';
import type { EngineClient, ProviderCatalog } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { inBackground, shownInOrder } from '../connection/reads.ts';

/** The models that can run now. */
export function models(client: EngineClient) {
  const modelCatalog = signal<ProviderCatalog[]>([]);
  const refresh = shownInOrder(
    () => client['model.catalog']({}),
    ({ catalogs }) => modelCatalog.set(catalogs),
  );
  const refreshModelCatalogs = async (): Promise<ProviderCatalog[]> => {
    await refresh();
    return modelCatalog();
  };
  const reread = (): void => inBackground('Reading the models', refreshModelCatalogs());

  return {
    offers: {
      modelCatalog: modelCatalog.asReadonly(),
      refreshModelCatalogs,
      modelChoices: async () => (await client['model.catalog.all']({})).catalogs,
      testProvider: (profileId: string) => client['provider.test']({ profileId }),

      /** The reference, unless the catalog is known and lacks its model: then the default, which has no name. */
      offeredModelRef: (ref: string): string => {
        const catalog = modelCatalog();
        const colon = ref.indexOf(':');
        const provider = ref.slice(0, colon);
        const model = ref.slice(colon + 1);
        const offers = ({ providerId, models: offered }: ProviderCatalog): boolean =>
          providerId === provider && offered.some(({ id }) => id === model);
        return catalog.length === 0 || (colon >= 0 && catalog.some(offers)) ? ref : '';
      },
    },
    hears: { 'models.changed': reread, 'external.changed': reread },
  } satisfies Concern<object>;
}
