// The settings that follow a person, and those that a workspace's devices share.
import {
  ChangeWorkspaceSettingsRequest,
  WorkspaceSettings,
  WorkspaceSettingsResponse,
} from '@corvelane/protocol/model/cloud/cloud-workspace-settings';
import { WorkspaceReceipt } from '@corvelane/protocol/model/cloud/cloud-resources';
import {
  mergePersonalSettings,
  PersonalSettingsPatchRequest,
  PersonalSettingsResponse,
} from '@corvelane/protocol/model/settings/personal-settings';
import { mergeFields } from '@corvelane/protocol/util/merge-fields';
import { openWorkspace } from './access.ts';
import { route, type Route } from './route.ts';
import { changed, keptFor, type Cloud } from './state.ts';
import { receipt } from './workspaces.ts';

/**
 * Serves two layers of settings: a person's own, counted by a revision, and those held on a
 * workspace. Reading a workspace's settings falls back to the reader's own files-and-links value,
 * so the answer says which of the two it came from. Patches are merged into what is held, and a
 * workspace's patch is also recorded with `changed`, whose number goes into the receipt.
 */
export function settingsRoutes(cloud: Cloud): Route[] {
  return [
    route('GET /api/settings', { answer: PersonalSettingsResponse }, ({ person }) => keptFor(cloud, person).settings),

    route(
      'PATCH /api/settings',
      { body: PersonalSettingsPatchRequest, answer: PersonalSettingsResponse },
      ({ body, person }) => {
        const kept = keptFor(cloud, person);
        const { revision, settings } = kept.settings;
        // The revision rises with each patch, even one that alters nothing; fresh settings start
        // at 0, so the first patch answers 1.
        kept.settings = { revision: revision + 1, settings: mergePersonalSettings(settings, body.changes) };
        return kept.settings;
      },
    ),

    route('GET /api/workspaces/:id/settings', { answer: WorkspaceSettingsResponse }, ({ params, person }) => {
      const { settings } = openWorkspace(cloud, person, params['id']);
      const own = keptFor(cloud, person).settings.settings.filesAndLinks;
      const value = settings.filesAndLinks ?? own;
      const source = settings.filesAndLinks ? ('workspace' as const) : ('you' as const);
      return { settings, filesAndLinks: value ? { value, source } : null };
    }),

    route(
      'PATCH /api/workspaces/:id/settings',
      { body: ChangeWorkspaceSettingsRequest, answer: WorkspaceReceipt },
      ({ body, params, person }) => {
        const { filesAndLinks, ...changes } = body.changes;
        // Sending either field at all asks for an admin; other changes need only an editor.
        const isForAdmins = filesAndLinks !== undefined || changes.trashBehaviour !== undefined;
        const workspace = openWorkspace(cloud, person, params['id'], isForAdmins ? 'admin' : 'editor');
        // An offered value only fills a gap. Where the workspace already has one, the offer is
        // dropped and the other changes still go in.
        const isTaken = filesAndLinks && !(body.offered && workspace.settings.filesAndLinks);
        const taken = { ...changes, ...(isTaken && { filesAndLinks }) };
        const merged = mergeFields(workspace.settings, taken, 'apply', ['recommendedPlugins', 'templates']);
        // Parsed before it is assigned, so a result that does not fit the schema throws and leaves
        // the held settings as they were.
        workspace.settings = WorkspaceSettings.parse(merged);
        return receipt(workspace, body, changed(workspace, { kind: 'workspace.settings_changed' }));
      },
    ),
  ];
}
