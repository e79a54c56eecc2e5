/*
 * Carries settings between this window and the account in both directions. Changes made here leave
 * through `send`, which listens to the settings from the start. A `pull` asks the account, lays
 * what was sent meanwhile over its answer, applies the result, and then sends what the account
 * still lacks. Assistant settings and read marks belong to a workspace, so they are skipped until
 * the engine reports its id.
 */
import { sameValue } from '@corvelane/protocol';
import {
  EMPTY_PERSONAL_SETTINGS,
  mergePersonalSettings,
  type PersonalSettings,
  type PersonalSettingsChanges,
} from '@corvelane/protocol/model/settings/personal-settings';
import { UNSET_ASSISTANT_SETTINGS } from '@corvelane/protocol/model/settings/preferences';
import type { SettingsSyncBridge } from '@corvelane/shared/bridge/account';
import type { accountInstalls } from '../account/account-installs.ts';
import { logged } from '../engine/connection/reads.ts';
import type { Engine } from '../engine/engine.ts';
import type { windowSettings } from './window-settings.ts';

/**
 * The longest a change of hosts waits for the account. The pull goes on after that, and its answer
 * is still applied.
 */
const PATIENCE_MS = 3000;

interface Surroundings {
  bridge: SettingsSyncBridge;
  engine: Pick<Engine, 'cloudSyncStatus' | 'assistantSettings' | 'adoptAssistant' | 'exchangeReadMarks'>;
  settings: Pick<
    ReturnType<typeof windowSettings>,
    'onSyncedChange' | 'onBeforeHostChange' | 'syncedSettings' | 'applySynced' | 'publishUnheld'
  >;
  installs: ReturnType<typeof accountInstalls>;
  isSignedIn: () => boolean;
  hasTheme: (name: string) => boolean;
}

/** Keeps the window, the workspace's folder and the account's settings the same. */
export function settingsExchange({ bridge, engine, settings, installs, isSignedIn, hasTheme }: Surroundings) {
  // Null before the first answer, so that answer counts as news even at revision 0.
  let seenRevision: number | null = null;
  /** By page, how far the account knows the person to have read what agents wrote. */
  let readInAccount: Readonly<Record<string, string>> = {};

  const workspaceId = (): string | null => engine.cloudSyncStatus()?.workspaceId ?? null;

  function send(changes: PersonalSettingsChanges): void {
    bridge.changed(changes);
    installs.noteSent(changes);
  }

  /** Without the theme, and its mode, if this device does not have it. */
  function applicable({ activeTheme, theme, ...others }: PersonalSettings): PersonalSettings {
    if (activeTheme === undefined || hasTheme(activeTheme)) {
      // Absent fields are left out rather than set to undefined, which would overwrite the
      // window's own values.
      return { ...others, ...(activeTheme && { activeTheme }), ...(theme && { theme }) };
    }
    // 'system' needs no particular theme, so it still applies; 'light' or 'dark' is dropped with
    // the missing theme.
    return { ...others, ...(theme === 'system' && { theme }) };
  }

  async function sendAssistant(): Promise<void> {
    const id = workspaceId();
    if (id && isSignedIn()) send({ assistants: { [id]: await engine.assistantSettings() } });
  }

  async function syncAssistant({ assistants = {} }: PersonalSettings): Promise<void> {
    const id = workspaceId();
    if (!id) return;
    const inAccount = assistants[id];
    // What the account holds wins. Otherwise the local settings go up, but only if somebody
    // changed them, so a fresh workspace does not publish its defaults.
    if (inAccount) return engine.adoptAssistant(inAccount);
    if (!sameValue(await engine.assistantSettings(), UNSET_ASSISTANT_SETTINGS)) await sendAssistant();
  }

  function sendReadMark(page: string, at: string): void {
    const id = workspaceId();
    const known = readInAccount[page];
    // A mark only moves forward: with 10:00 known, 09:30 or 10:00 again is not sent.
    if (!id || !isSignedIn() || (known !== undefined && Date.parse(known) >= Date.parse(at))) return;
    readInAccount = { ...readInAccount, [page]: at };
    send({ readMarks: { [`${id}/${page}`]: at } });
  }

  async function syncReadMarks({ readMarks = {} }: PersonalSettings): Promise<void> {
    const id = workspaceId();
    if (!id) return;
    const prefix = `${id}/`;
    const ours = Object.entries(readMarks).filter(([key]) => key.startsWith(prefix));
    readInAccount = Object.fromEntries(ours.map(([key, at]) => [key.slice(prefix.length), at]));
    const here = await engine.exchangeReadMarks(readInAccount);
    for (const [page, at] of Object.entries(here)) sendReadMark(page, at);
  }

  async function pull(): Promise<void> {
    // Collecting starts before the question, so a change sent while the answer travels is not
    // undone by it.
    const sent = installs.collectSent();
    try {
      const answer = await bridge.pull();
      if (answer.kind === 'unavailable') return;
      const revision = answer.kind === 'first' ? 0 : answer.revision;
      const isNews = revision !== seenRevision;
      seenRevision = revision;

      let account: PersonalSettings = EMPTY_PERSONAL_SETTINGS;
      if (answer.kind === 'first') {
        send(settings.syncedSettings());
      } else {
        account = mergePersonalSettings(answer.settings, sent.changes);
        settings.applySynced(applicable(account));
      }
      // Gets the answer without the merge, because `sent` is handed over beside it.
      await installs.apply(answer.kind === 'first' ? account : answer.settings, sent);
      settings.publishUnheld(account);
      await syncAssistant(account);
      await syncReadMarks(account);
      if (isNews) await installs.publishMissing();
    } finally {
      installs.stopCollecting(sent);
    }
  }

  settings.onSyncedChange(send);
  // A change of hosts starts from the account's list, but waits for no slow connection.
  settings.onBeforeHostChange(() =>
    Promise.race([
      pull().catch(logged('the account could not be asked for its hosts')),
      new Promise<void>((resolve) => setTimeout(resolve, PATIENCE_MS)),
    ]),
  );
  return { pull, sendAssistant, sendReadMark };
}
