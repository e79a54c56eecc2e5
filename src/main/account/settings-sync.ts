/*
 * Collects changes to the settings, sends them in batches and reads the account's settings back. A
 * change is stored at once, waits for a pause in the changes, and then goes out as `batch` while
 * newer ones gather in `unsent`. Only one request to send is under way at a time, and a pull waits
 * for it before it reads. A failed batch goes back under the newer changes and is tried again
 * after growing waits, except when the session was refused.
 */
import { SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import {
  mergePersonalSettings,
  mergePersonalSettingsChanges as merged,
  type PersonalSettingsChanges,
} from '@corvelane/protocol/model/settings/personal-settings';
import type { SettingsPull } from '@corvelane/shared/bridge/account';
import { reasonOf } from '@corvelane/storage/reason-of';
import type { SettingsClient } from './cloud-clients.ts';

const SEND_DELAY_MS = 2_000;
const FIRST_RETRY_MS = 5_000;
const LONGEST_RETRY_MS = 300_000;

/** Brings changed settings to the account, sooner or later, and fetches what other devices have changed. */
export function createSettingsSync(client: SettingsClient, sessionRefused: () => void, sendDelay = SEND_DELAY_MS) {
  // What an earlier run could not send. Nothing is scheduled for it here; it goes with the next
  // pull or change.
  let unsent = client.readUnsent() ?? {};
  /** On its way, and kept until it has arrived. */
  let batch: PersonalSettingsChanges = {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  let sending: Promise<boolean> | undefined;
  let retryDelay = FIRST_RETRY_MS;
  /** What has changed since each read that is under way began. */
  const reads = new Set<{ changed: PersonalSettingsChanges }>();

  // Stores the batch under way together with what waits, so that ending the application in the
  // middle of a request loses neither.
  function keep(changes: PersonalSettingsChanges): void {
    unsent = changes;
    const all = merged(batch, unsent);
    client.writeUnsent(isEmpty(all) ? null : all);
  }

  // There is one timer, and each call starts it over. Unref keeps a waiting retry from holding the
  // process open.
  function sendIn(delay: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => void send(), delay).unref();
  }

  async function sendNow(): Promise<boolean> {
    if (isEmpty(unsent)) return true;
    // Swapped before the request, so that changes made during it are not taken for sent when it
    // succeeds.
    batch = unsent;
    unsent = {};
    try {
      await client.change(batch);
      batch = {};
      keep(unsent);
      retryDelay = FIRST_RETRY_MS;
      // A timer that ran out during the request only joined it, so what came in since needs a new
      // one.
      if (!isEmpty(unsent)) sendIn(sendDelay);
      return true;
    } catch (error) {
      // The newer changes lie on top: a batch with theme dark and a later light leave light.
      const all = merged(batch, unsent);
      batch = {};
      keep(all);
      if (error instanceof SessionRefused) {
        sessionRefused();
        return false;
      }
      console.warn(`settings sync: changes were not sent; trying again in ${retryDelay / 1000}s. ${reasonOf(error)}`);
      sendIn(retryDelay);
      // Waits run 5, 10, 20, 40, 80, 160 and then 300 seconds, where they stay until a batch
      // arrives.
      retryDelay = Math.min(retryDelay * 2, LONGEST_RETRY_MS);
      return false;
    }
  }

  function send(): Promise<boolean> {
    clearTimeout(timer);
    // Whoever calls during a request gets that request's outcome instead of starting a second one.
    sending ??= sendNow().finally(() => (sending = undefined));
    return sending;
  }

  async function read(): Promise<SettingsPull> {
    const open = { changed: {} };
    reads.add(open);
    try {
      const { revision, settings } = await client.read();
      if (revision === 0) return { kind: 'first' };
      // A change that was both made and delivered during the read is in neither `batch` nor
      // `unsent`; only `open.changed` still knows it.
      const ours = merged(merged(batch, unsent), open.changed);
      return { kind: 'settings', revision, settings: mergePersonalSettings(settings, ours) };
    } catch (error) {
      if (error instanceof SessionRefused) sessionRefused();
      else console.warn(`settings sync: the settings could not be read. ${reasonOf(error)}`);
      return { kind: 'unavailable' };
    } finally {
      reads.delete(open);
    }
  }

  return {
    changed(changes: PersonalSettingsChanges): void {
      if (!client.signedIn()) return;
      keep(merged(unsent, changes));
      for (const open of reads) open.changed = merged(open.changed, changes);
      sendIn(sendDelay);
    },
    /** Sends first: what was changed here must not be undone by what the account still holds. */
    pull: async (): Promise<SettingsPull> => (client.signedIn() && (await send()) ? read() : { kind: 'unavailable' }),
    forget(): void {
      clearTimeout(timer);
      retryDelay = FIRST_RETRY_MS;
      // Emptied too, so that a request under way that fails later has nothing to put back.
      batch = {};
      keep({});
    },
  };
}

const isEmpty = (changes: PersonalSettingsChanges): boolean => Object.keys(changes).length === 0;
