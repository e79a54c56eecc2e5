// Finds the build of a program that fits this system and this version of ours.
import { RpcError } from '@corvelane/protocol';
import { REGISTRY_PIN_NOT_EXACT, REGISTRY_TARBALL_ORIGIN } from '@corvelane/protocol/ipc/refusal-codes';
import type { ExternalAgentId, ExternalBinary } from '@corvelane/protocol/model/agents/external-agents';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { parse, rcompare } from 'semver';
import type { PlatformLayout } from '../installed/pins.ts';
import { fetchRegistryJson, fetchTarballBytes, RegistryDocument, RegistryVersion } from './registry.ts';
import { isExactVersion, isSupportedProgramVersion, releaseVersion } from './versions.ts';

/** Each release of these names its builds, which are packages of their own. */
const VENDOR_META_PACKAGE: Readonly<Record<ExternalAgentId, string>> = {
  'claude-agent': '@anthropic-ai/claude-agent-sdk',
  codex: '@openai/codex',
  'grok-build': '@xai-official/grok',
};

/** Older releases are not looked at. */
const RANGE_WALK_LIMIT = 200;

export interface RegistryQuery {
  readonly agentId: ExternalAgentId;
  /** Of the registry: every request goes there. */
  readonly origin: string;
  readonly platform: string;
  readonly testedRange: string;
  readonly layout: PlatformLayout;
  readonly signal?: AbortSignal;
}

export interface RegistryRelease {
  readonly version: string;
  /** The program's own, which may differ from its package's. */
  readonly programVersion: string;
}

export interface RegistryOffer {
  /** What the vendor recommends, whether or not it is one of the versions that we are tested with. */
  readonly latest: RegistryRelease | null;
  /** The newest of those that we are tested with, ready to install. */
  readonly build: (ExternalBinary & { readonly programVersion: string }) | null;
}

export async function resolveBinaryFromRegistry(query: RegistryQuery): Promise<RegistryOffer> {
  const { agentId, testedRange } = query;
  const meta = await packageDocument(query, VENDOR_META_PACKAGE[agentId]);
  const releases = releasesNewestFirst(meta).slice(0, RANGE_WALK_LIMIT);
  const isSupported = (version: string): boolean =>
    isSupportedProgramVersion(releaseOf(agentId, meta, version)?.programVersion ?? '', testedRange);
  const supported = releaseOf(agentId, meta, releases.find(isSupported));
  return {
    latest: releaseOf(agentId, meta, ownEntry(meta['dist-tags'], 'latest')),
    build: supported ? await buildFrom(query, meta, supported) : null,
  };
}

const packageDocument = async (
  { origin, signal }: Pick<RegistryQuery, 'origin' | 'signal'>,
  name: string,
): Promise<RegistryDocument> => RegistryDocument.parse(await fetchRegistryJson(`${origin}/${name}`, signal));

const releasesNewestFirst = ({ versions }: RegistryDocument): string[] =>
  Object.keys(versions)
    .filter((version) => parse(version)?.prerelease.length === 0)
    .toSorted(rcompare);

/** Null for a release that does not say what we need to know. */
function releaseOf(
  agentId: ExternalAgentId,
  { versions }: RegistryDocument,
  version: string | undefined,
): RegistryRelease | null {
  const entry = version === undefined ? undefined : RegistryVersion.safeParse(ownEntry(versions, version)).data;
  if (version === undefined || !entry) return null;
  const programVersion = agentId === 'claude-agent' ? entry.claudeCodeVersion : releaseVersion(version);
  return programVersion ? { version, programVersion } : null;
}

async function buildFrom(
  query: RegistryQuery,
  meta: RegistryDocument,
  { version: release, programVersion }: RegistryRelease,
): Promise<RegistryOffer['build']> {
  const { agentId, origin, platform, layout, signal } = query;
  const metaPackage = VENDOR_META_PACKAGE[agentId];
  const dependency = `${metaPackage}-${platform}`;
  const { optionalDependencies = {} } = RegistryVersion.parse(ownEntry(meta.versions, release));
  const pin = ownEntry(optionalDependencies, dependency);
  if (pin === undefined) return null;

  // An alias names another package, or another version of this one.
  const target = pin.startsWith('npm:') ? pin.slice('npm:'.length) : `${dependency}@${pin}`;
  const at = target.lastIndexOf('@');
  const [name, version] = [target.slice(0, at), target.slice(at + 1)];
  if (!isExactVersion(version)) {
    throw new RpcError(
      `${metaPackage}@${release} pins ${dependency} at "${pin}", which is not one exact version, so its download cannot be verified.`,
      REGISTRY_PIN_NOT_EXACT,
    );
  }
  const { versions } = name === metaPackage ? meta : await packageDocument(query, name);
  const entry = ownEntry(versions, version);
  const dist = entry === undefined ? undefined : RegistryVersion.parse(entry).dist;
  if (!dist) return null;
  const { tarball, integrity, unpackedSize } = dist;
  if (new URL(tarball).origin !== origin) {
    throw new RpcError(
      `${name}@${version} names its download at ${tarball}, which is not on ${origin}.`,
      REGISTRY_TARBALL_ORIGIN,
    );
  }
  const tarballBytes = await fetchTarballBytes(tarball, signal);
  return {
    package: name,
    version,
    tarball,
    sha512: integrity,
    programVersion,
    ...layout,
    unpackedBytes: unpackedSize,
    ...(tarballBytes !== undefined && { tarballBytes }),
  };
}
