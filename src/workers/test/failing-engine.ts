// The engine with services that fail, and quote what they should not.
import { runEngineProcess } from '../engine-process.ts';
import { ownServices } from '../own-services.ts';
import type { Secrets } from '../secrets.ts';

let secrets: Secrets;
const fail = (what: string) => (): never => {
  throw new Error(`${what} failed with ${JSON.stringify(secrets.current.providerKeys)}`);
};

runEngineProcess({
  ...ownServices,
  createPlugins(from) {
    secrets = from.secrets;
    return { ...ownServices.createPlugins(from), noteWatchSyncFailed: fail('watches'), dispose: fail('plugins') };
  },
  createCloudSync: (...args) => ({ ...ownServices.createCloudSync(...args), stop: fail('sync') }),
});
