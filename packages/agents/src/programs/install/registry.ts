// What the package registry tells of the packages in which vendors publish their programs.
import { ExternalBinary } from '@corvelane/protocol/model/agents/external-agents';
import { record, z } from '@corvelane/protocol/util/schema';

const REGISTRY_TIMEOUT_MS = 15_000;
const USER_AGENT = { 'user-agent': 'corvelane' };

export const RegistryVersion = record({
  /** Names the builds for each system. */
  optionalDependencies: z.record(z.string(), z.string()).optional(),
  claudeCodeVersion: z.string().min(1).optional().catch(undefined),
  dist: record({
    tarball: ExternalBinary.shape.tarball,
    integrity: ExternalBinary.shape.sha512,
    unpackedSize: ExternalBinary.shape.unpackedBytes,
  }).optional(),
});
export type RegistryVersion = z.infer<typeof RegistryVersion>;

/** Of a package's many versions only those that matter are checked, each when it is its turn. */
export const RegistryDocument = record({
  'dist-tags': z.record(z.string(), z.string()).default({}),
  versions: z.record(z.string(), z.unknown()).default({}),
});
export type RegistryDocument = z.infer<typeof RegistryDocument>;

export async function fetchRegistryJson(url: string, signal?: AbortSignal): Promise<unknown> {
  const response = await ask(url, { accept: 'application/json' }, signal);
  if (response.ok) return response.json();
  await dropBody(response);
  throw new Error(`${url}: registry answered ${response.status}`);
}

/** How large an archive is, without fetching it; undefined when the registry does not say. */
export async function fetchTarballBytes(url: string, signal?: AbortSignal): Promise<number | undefined> {
  const response = await ask(url, { range: 'bytes=0-0' }, signal);
  await dropBody(response);
  if (!response.ok) throw new Error(`${url}: registry answered ${response.status}`);
  const range = response.headers.get('content-range');
  const bytes = Number(range === null ? response.headers.get('content-length') : range.split('/').at(-1));
  return Number.isSafeInteger(bytes) && bytes > 0 ? bytes : undefined;
}

const ask = (url: string, headers: Record<string, string>, signal?: AbortSignal): Promise<Response> =>
  fetch(url, {
    headers: { ...USER_AGENT, ...headers },
    signal: AbortSignal.any([AbortSignal.timeout(REGISTRY_TIMEOUT_MS), ...(signal ? [signal] : [])]),
  });

const dropBody = async ({ body }: Response): Promise<void> => {
  await body?.cancel().catch(() => undefined);
};
