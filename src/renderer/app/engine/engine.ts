import { isRefusal, NOT_AVAILABLE, type WorkspaceSettingsPatch } from '@corvelane/protocol';
import type { Bridge } from '../bridge.ts';
import { errorSentence } from '../failure-sentences.ts';
import type { ActivityRegistry } from './activity-registry.ts';
import { agents, personas } from './agents/agents.ts';
import { externalAgents } from './agents/external-agents.ts';
import { models } from './agents/models.ts';
import { runs } from './agents/runs.ts';
import { skills } from './agents/skills.ts';
import { canvasChannels } from './canvas-channels.ts';
import { chat } from './chat/chat.ts';
import { cloud } from './cloud.ts';
import { engineConcerns } from './concerns.ts';
import { engineConnection } from './connection/connection.ts';
import { deviceTexts } from './device-texts.ts';
import { docChannel } from './doc-channel.ts';
import { connectors } from './extensions/connectors.ts';
import { plugins } from './extensions/plugins.ts';
import { workspaceTemplates } from './extensions/templates.ts';
import { themes } from './extensions/themes.ts';
import { keptFiles } from './kept-files.ts';
import { keptForms } from './kept-forms.ts';
import { liveDocuments } from './live-documents.ts';
import { person } from './person.ts';
import { searchIndexing } from './search-indexing.ts';
import { startUp } from './start-up.ts';
import type { Toasts } from './toasts.ts';
import { projects } from './work/projects.ts';
import { registrations } from './work/registrations.ts';
import { taskLists } from './work/tasks.ts';
import { files } from './workspace/files.ts';
import { workspaceFolder } from './workspace/folder.ts';
import { history } from './workspace/history.ts';
import { imports } from './workspace/imports.ts';
import { moves } from './workspace/moves.ts';
import { openPage } from './workspace/open-page.ts';
import { pages } from './workspace/pages.ts';
import { pathNotices } from './workspace/path-notices.ts';
import { search } from './workspace/search.ts';
import { trash } from './workspace/trash.ts';
import { treeRefresh } from './workspace/tree-refresh.ts';
import { workspaceTree } from './workspace/tree.ts';

export type Engine = ReturnType<typeof createEngine>;

interface Surroundings {
  bridge: Bridge;
  toast: Toasts;
  activity: ActivityRegistry;
  /** The window, to which the shell brings the port. */
  page: EventTarget;
  /** What can come later comes after it. */
  firstPage: Promise<void>;
}

/** All that a window's screens read of the workspace, and everything they can do to it. */
export function createEngine({ bridge, toast, activity, page, firstPage }: Surroundings) {
  const connection = engineConnection(bridge, page);
  const { client, engineExited } = connection;
  const concerns = engineConcerns(connection);
  const { join } = concerns;
  const me = person();
  const notices = pathNotices(toast);
  const tellReadFailed = (error: unknown): void => {
    if (!engineExited() && !isRefusal(error, NOT_AVAILABLE)) toast.error(errorSentence(error));
  };

  // Those that others need come first.
  const tree = workspaceTree(client);
  const { refreshTree } = tree;
  const starting = startUp(connection, bridge, refreshTree, concerns, notices, toast, firstPage);
  const open = join(openPage(tree));
  const folder = join(workspaceFolder(client, connection));
  const theFiles = files(client, me, refreshTree, bridge, toast);
  const theTrash = join(trash(client, me, refreshTree));
  const thePages = join(pages(client, me, refreshTree));
  const people = join(personas(client));
  const theSkills = skills(client);
  const theModels = join(models(client));
  const theRuns = runs(client);
  const approved = join(registrations(client));
  const tasks = join(taskLists(client, people, approved, toast, tellReadFailed));
  const theProjects = join(projects(client));
  const theConnectors = join(connectors(client, bridge));

  const lists = { ...tree, ...theTrash, ...people, ...theSkills, ...approved, ...tasks, ...theProjects, ...theFiles };
  const picked = keptFiles();
  const device = join(deviceTexts(bridge.keptTexts, picked, starting.workspaceId, page));
  const forms = keptForms(device, picked, page);
  const channel = docChannel(connection);
  const { restoreFromTrash } = theTrash;
  const documents = liveDocuments({
    person: me.actorName,
    channel,
    connection,
    open,
    ...tree,
    ...folder,
    device,
    restoreFromTrash,
    toast,
    page,
  });
  const paths = moves(client, me, open, { ...lists, ...documents }, notices);
  join(treeRefresh(tree, open, { ...documents, ...folder }, toast));
  join(searchIndexing(activity));

  return {
    client,
    ready: connection.ready,
    connectionId: connection.connectionId,
    unavailableNotice: connection.unavailableNotice,
    engineExited,
    unavailableSentence: connection.unavailableSentence,
    onEngineUnavailable: connection.onEngineUnavailable,
    onReconnect: connection.onReconnect,
    restartEngineProcess: connection.restartEngineProcess,
    ...starting,
    onEngineEvent: concerns.onEngineEvent,
    join,
    ...me,
    ...notices,
    ...channel,
    ...documents,
    ...folder,
    ...forms,
    ...canvasChannels(connection),

    ...tree,
    ...open,
    ...paths,
    ...thePages,
    ...theFiles,
    ...theTrash,
    ...search(client),
    ...join(history(client, me, notices, toast)),
    ...join(imports(client, refreshTree)),

    ...people,
    ...agents(client, people.refreshPersonas),
    ...theSkills,
    ...theModels,
    ...externalAgents(client),
    ...theRuns,
    ...join(
      chat(client, {
        ...theModels,
        ...theRuns,
        activity,
        dropForm: forms.dropForm,
        agentLabel: (id) => people.personas().find((persona) => persona.id === id)?.name ?? id,
      }),
    ),

    ...tasks,
    ...approved,
    ...theProjects,

    ...theConnectors,
    ...join(plugins(client, open.openPath, toast)),
    ...themes(client),
    ...join(workspaceTemplates(client)),
    ...join(cloud(client, thePages.refreshUnread)),

    settings: async () => (await client['settings.get']({})).settings,
    patchSettings: async (patch: WorkspaceSettingsPatch): Promise<void> => {
      await client['settings.patch']({ patch });
    },
    pickImportSource: () => bridge.pickImportSource(),
    pickFolder: (title: string, buttonLabel: string) => bridge.pickFolder(title, buttonLabel),
    pickFolderInsideWorkspace: (title: string, buttonLabel: string) =>
      bridge.pickFolderInsideWorkspace(title, buttonLabel),
  };
}
