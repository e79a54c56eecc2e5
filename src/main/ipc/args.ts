import { FilePath } from '@corvelane/protocol/model/paths/path-records';
import { PersonalSettingsChanges } from '@corvelane/protocol/model/settings/personal-settings';
import { CloudKeyProvider, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { record, strictRecord, z } from '@corvelane/protocol/util/schema';
import type { AskChannel, SayChannel } from '@corvelane/shared/channels';
import { KeptTextRecord } from '../kept-texts/kept-text.ts';
import { WorkspaceStatePatch } from '../workspace-state/state.ts';
import { CONNECTOR_ARGS } from './connector-args.ts';
import { PLUGIN_ARGS } from './plugin-args.ts';

const text = z.string();
const named = text.min(1);

const NO_ARGS = z.tuple([]);
const WorkspacePath = z.tuple([FilePath]);
/** A provider profile, and what to set; blank to clear it. */
const ProfileValue = z.tuple([named, text]);
/** A dialog's title and button. */
const DialogLabels = z.tuple([text, text]);
const MenuStateArg = z.record(text, record({ enabled: z.boolean(), checked: z.boolean() }));
const ProfileChange = strictRecord({ name: text.optional(), role: text.optional() });

/** What every channel takes. A call with anything else, or with one argument more or less, never reaches its handler. */
export const IPC_ARGS = {
  'app-state': NO_ARGS,
  'sandbox-document.register': z.tuple([text]),
  'sandbox-document.revoke': z.tuple([named]),
  'fetch-link-meta': z.tuple([named]),
  'telemetry.get': NO_ARGS,
  'telemetry.set': z.tuple([z.unknown()]),
  'open-workspace': z.tuple([text]),
  'recent-workspaces': NO_ARGS,
  'switch-workspace': z.tuple([named]),
  'rename-workspace': z.tuple([named, text]),
  'remove-workspace': z.tuple([named]),
  'reveal-workspace': z.tuple([named]),
  'move-workspace': NO_ARGS,
  'backup-workspace': NO_ARGS,
  'provider.state': NO_ARGS,
  'secret.set': ProfileValue,
  'keychain.open': NO_ARGS,
  'provider.setBaseUrl': ProfileValue,
  'pick-workspace-folder': NO_ARGS,
  'pick-mcpb-file': NO_ARGS,
  'pick-import-source': NO_ARGS,
  'pick-folder': DialogLabels,
  'pick-folder-inside-workspace': DialogLabels,
  'reveal-in-finder': WorkspacePath,
  'open-file-externally': WorkspacePath,
  'reveal-attachment-in-folder': z.tuple([named]),
  'save-file-copy': z.tuple([FilePath, named]),
  'machine-resources': NO_ARGS,
  'export-diagnostics': NO_ARGS,
  'copy-diagnostics': NO_ARGS,
  'open-logs-folder': NO_ARGS,
  'report-problem': NO_ARGS,
  'updates.check': NO_ARGS,
  'updates.state': NO_ARGS,
  'updates.install': NO_ARGS,
  'reset-app': NO_ARGS,
  'onboarding.complete': NO_ARGS,
  'restart-engine': NO_ARGS,
  'request-engine-port': NO_ARGS,
  'window-ready': NO_ARGS,
  'frame-colours': z.tuple([z.enum(['light', 'dark'])]),
  'reload-window': NO_ARGS,
  'native-edit': z.tuple([z.enum(['undo', 'redo'])]),
  'menu.state': z.tuple([MenuStateArg]),
  'keptTexts.list': z.tuple([named]),
  'keptTexts.keep': z.tuple([KeptTextRecord]),
  'keptTexts.drop': z.tuple([named, KeptTextRecord.shape.id]),
  'workspaceState.get': NO_ARGS,
  'workspaceState.patch': z.tuple([WorkspaceStatePatch]),
  'account.state': NO_ARGS,
  'account.signIn': NO_ARGS,
  'account.signOut': NO_ARGS,
  'account.updateProfile': z.tuple([ProfileChange]),
  'account.manage': NO_ARGS,
  'cloud.workspaces': NO_ARGS,
  'cloud.createWorkspace': z.tuple([named]),
  'cloud.renameWorkspace': z.tuple([WorkspaceId, text]),
  'cloud.deleteWorkspace': z.tuple([WorkspaceId]),
  'cloud.openWorkspace': z.tuple([WorkspaceId, named]),
  'cloud.providerKeys': NO_ARGS,
  'cloud.setProviderKey': z.tuple([CloudKeyProvider, named]),
  'cloud.sendProviderKey': z.tuple([CloudKeyProvider]),
  'cloud.removeProviderKey': z.tuple([CloudKeyProvider]),
  'personalFolder.open': NO_ARGS,
  'personalFolder.importDeclined': NO_ARGS,
  'personalFolder.declineImport': NO_ARGS,
  'settingsSync.changed': z.tuple([PersonalSettingsChanges]),
  'settingsSync.pull': NO_ARGS,
  ...CONNECTOR_ARGS,
  ...PLUGIN_ARGS,
} as const satisfies Record<AskChannel | SayChannel, z.ZodType<unknown[]>>;

export type Args<Channel extends AskChannel | SayChannel> = z.infer<(typeof IPC_ARGS)[Channel]>;
