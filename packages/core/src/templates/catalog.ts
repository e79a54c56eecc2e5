// The templates that the cloud service publishes, and what was last heard of them.
import { join } from 'node:path';
import { CATALOG_UNREACHABLE, RpcError, strictRecord, TEMPLATE_NOT_FOUND, z } from '@corvelane/protocol';
import { TemplateIndex } from '@corvelane/protocol/model/plugins/templates';
import { download, extract, MAX_DOWNLOAD_BYTES, readCappedBody, versionedJsonStore } from '@corvelane/storage';

const INDEX_MAX_AGE_MS = 60 * 60_000;
/** How long the service may take to answer before the last copy is shown. */
const PATIENCE_MS = 15_000;

const IndexCache = strictRecord({
  formatVersion: z.literal(1),
  fetchedAt: z.string().nullable(),
  index: TemplateIndex.nullable(),
});
type IndexCache = z.infer<typeof IndexCache>;

interface KnownCatalog extends Pick<IndexCache, 'index' | 'fetchedAt'> {
  /** The catalog was out of reach, and this is the last copy. */
  readonly fromCache: boolean;
}

export class TemplateCatalog {
  readonly #address: string;
  readonly #store;

  constructor({ api, folder }: { api: string; folder: string }) {
    this.#address = `${api}/api/templates`;
    this.#store = versionedJsonStore<IndexCache>({
      filePath: join(folder, 'index.json'),
      schema: IndexCache,
      format: { key: 'formatVersion', version: 1 },
      fresh: () => ({ formatVersion: 1, fetchedAt: null, index: null }),
    });
  }

  async read({ refresh = false } = {}): Promise<KnownCatalog> {
    const { index, fetchedAt } = await this.#store.read();
    const isCurrent = fetchedAt !== null && Math.abs(Date.now() - Date.parse(fetchedAt)) < INDEX_MAX_AGE_MS;
    if (index && isCurrent && !refresh) return { index, fetchedAt, fromCache: false };
    try {
      const fetched = { fetchedAt: new Date().toISOString(), index: await this.#fetch() };
      await this.#keep({ formatVersion: 1, ...fetched });
      return { ...fetched, fromCache: false };
    } catch (error) {
      console.warn('the template index could not be fetched', error);
      return { index, fetchedAt, fromCache: index !== null };
    }
  }

  /** Unpacks a template into a temporary folder, which is the caller's to remove. */
  async fetchBundle(id: string): Promise<string> {
    const { index } = await this.read();
    if (!index) throw unreachable();
    const entry = index.templates.find((template) => template.id === id);
    if (!entry) throw new RpcError(`There is no template ${id} in the catalog.`, TEMPLATE_NOT_FOUND);
    const { archive } = entry;
    if (!/^[a-z0-9][a-z0-9._-]*$/i.test(archive)) {
      throw new RpcError(`The catalog names no usable archive for ${entry.name}.`, CATALOG_UNREACHABLE);
    }
    const address = `${this.#address}/${archive}`;
    const bytes = await download(address).catch((error: unknown) => {
      // So fetch says that nobody answered.
      throw error instanceof TypeError ? unreachable() : error;
    });
    return extract(bytes, address);
  }

  async #fetch(): Promise<TemplateIndex> {
    const response = await fetch(this.#address, { signal: AbortSignal.timeout(PATIENCE_MS) });
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(`${this.#address} answered ${response.status}.`);
    }
    const tooBig = (): Error => new Error('The template catalog is too large.');
    const body = await readCappedBody(response, MAX_DOWNLOAD_BYTES, tooBig);
    return TemplateIndex.parse(JSON.parse(Buffer.from(body).toString('utf8')));
  }

  /** What was fetched is shown also when it cannot be kept. */
  async #keep(write: IndexCache): Promise<void> {
    await this.#store
      .update(() => ({ write, result: undefined }))
      .catch((error: unknown) => {
        console.warn('the template index could not be kept', error);
      });
  }
}

const unreachable = (): RpcError => new RpcError('The template catalog could not be reached.', CATALOG_UNREACHABLE);
