import { BRIDGE_LIMITS } from '../../model/pages/artifacts.ts';
import { ArtifactPath } from '../../model/paths/path-records.ts';
import { Actor } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { ArtifactFetchInit, ArtifactFetchResult } from '../artifact-fetch.ts';
import { method } from '../rpc.ts';
import { proposal, recorded, Texts } from './fields.ts';

const artifact = record({ path: ArtifactPath });

/** What an artifact, or a plugin's view, keeps from one showing to the next. */
export const StoredState = z.string().max(BRIDGE_LIMITS.stateBytes);

export const artifactMethods = {
  'artifact.write': method(
    record({ path: ArtifactPath, html: z.string(), actor: Actor, ...proposal }),
    record(recorded),
  ),
  'artifact.read': method(artifact, record({ html: z.string() })),
  /** The empty text when the artifact has stored nothing. */
  'artifact.state.read': method(artifact, record({ state: z.string() })),
  /** Answers the length in characters. */
  'artifact.state.write': method(record({ path: ArtifactPath, state: StoredState }), record({ bytes: z.number() })),
  /** An artifact's only way to the network. */
  'artifact.fetch': method(
    ArtifactFetchInit.extend({
      path: ArtifactPath,
      url: z.url(),
      declaredDomains: Texts,
      declaredLocalAddresses: Texts,
    }),
    ArtifactFetchResult,
  ),
};
