import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DESKTOP_DEV_SCHEME } from '@corvelane/protocol/model/cloud/cloud-account';
import type { AccountState } from '@corvelane/shared/bridge/account';
import type { StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { codecWith, type SecretCodec } from '../../secrets/codec.ts';
import { accountStorage } from '../account-storage.ts';
import { openAccount } from '../open-account.ts';

/** A computer with a keychain, on which the application can be started any number of times. */
export function newDevice(cloud: StandInCloud) {
  const folder = mkdtempSync(join(tmpdir(), 'account-'));
  const codec = codecWith(randomBytes(32));
  const device = {
    file: join(folder, 'account'),
    states: [] as AccountState[],
    /** The page that the browser was last sent to. */
    page: '',
    start: (keychain: SecretCodec = codec) =>
      openAccount(
        {
          endpoints: { api: cloud.address, site: cloud.address, scheme: DESKTOP_DEV_SCHEME },
          appVersion: '1.0.0',
          storage: accountStorage(device.file, keychain),
          openBrowser: async (page) => {
            device.page = page;
            return true;
          },
        },
        (state) => void device.states.push(state),
      ),
    remove: () => rmSync(folder, { recursive: true }),
  };
  return device;
}

/** What the account's page hands back once the person has chosen there. */
export async function linkFrom(page: string, choice = 'as=mara@example.org'): Promise<string> {
  const answer = await fetch(`${page}&${choice}`, { redirect: 'manual' });
  return answer.headers.get('location')!;
}
