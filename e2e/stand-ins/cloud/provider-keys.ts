// The person's own keys for model providers, which never come back.
import {
  ProviderKeyList,
  ProviderKeyMeta,
  PutProviderKeyRequest,
  type IssueRunRequest,
} from '@corvelane/protocol/model/cloud/cloud-runs';
import { CloudKeyProvider } from '@corvelane/protocol/model/vocabulary';
import { strictRecord } from '@corvelane/protocol/util/schema';
import { pauseWhere, type Approval } from './approvals.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { keptFor, type Cloud, type Person } from './state.ts';

/**
 * A provider in the address that the vocabulary does not know ends in not_found.
 */
const providerIn = ({ provider }: Readonly<Record<string, string>>): CloudKeyProvider =>
  CloudKeyProvider.safeParse(provider).data ?? refuse('not_found');

/** Work that is paid with the person's own key needs one. */
export function checkFunding(
  cloud: Cloud,
  person: Person,
  { provider }: Pick<IssueRunRequest, 'provider'>,
): ProviderKeyMeta | null {
  // Without a provider no key of the person is involved, so null means there is nothing to check,
  // not that a key is missing.
  if (!provider) return null;
  return keptFor(cloud, person).keys.get(provider) ?? refuse('provider_key_missing');
}

export function providerKeyRoutes(cloud: Cloud): Route[] {
  return [
    route('GET /api/settings/provider-keys', { answer: ProviderKeyList }, ({ person }) => ({
      keys: [...keptFor(cloud, person).keys.values()],
    })),

    route(
      'PUT /api/settings/provider-keys/:provider',
      { body: PutProviderKeyRequest, answer: ProviderKeyMeta },
      ({ body, params, person }) => {
        const provider = providerIn(params);
        const { keys } = keptFor(cloud, person);
        // Counts up with each replacement: no key yet gives 1, a key at revision 1 gives 2.
        // Registrations note the revision they were approved with.
        const revision = (keys.get(provider)?.revision ?? 0) + 1;
        // Of the key itself just the last four characters are kept, so one ending in 1234 is
        // listed with the hint 1234.
        const meta = { provider, revision, hint: body.key.slice(-4), updatedAt: cloud.clock.instant() };
        keys.set(provider, meta);
        const isBound = ({ registration }: Approval): boolean => registration.provider === provider;
        // Work approved with this provider stops until the person approves it again, as resume
        // turns down a pause with this reason. Approvals bound to other providers go on.
        pauseWhere(cloud, person, { fits: isBound, reason: 'key_changed' });
        return meta;
      },
    ),

    route(
      'DELETE /api/settings/provider-keys/:provider',
      { body: strictRecord({}) },
      ({ params, person }) => void keptFor(cloud, person).keys.delete(providerIn(params)),
    ),
  ];
}
