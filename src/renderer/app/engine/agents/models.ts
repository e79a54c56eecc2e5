import { signal } from '@angular/core';
import type { EngineClient, ProviderCatalog } from '@corvelane/protocol';

/** The models that can run now. */
export function models(client: EngineClient) {
  const modelCatalog = signal<ProviderCatalog[]>([]);
  return {
    modelCatalog: modelCatalog.asReadonly(),
    refreshModelCatalogs: async (): Promise<ProviderCatalog[]> => {
      const { catalogs } = await client['model.catalog']({});
      modelCatalog.set(catalogs);
      return catalogs;
    },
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
  };
}
