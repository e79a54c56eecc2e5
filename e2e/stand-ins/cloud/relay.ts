// The relay of live documents: the real server, over what this cloud holds.
import { Server } from '@hocuspocus/server';
import {
  PAGE_META_KEY,
  PAGE_TEXT_KEY,
  PAGE_WRITER_ENTRY,
  PageWriter,
} from '@corvelane/protocol/model/pages/page-document';
import { relayDocumentName } from '@corvelane/protocol/model/cloud/relay-documents';
import type { Actor } from '@corvelane/protocol/model/vocabulary';
import { encodeStateAsUpdate, type Doc } from 'yjs';
import { sessionOf } from './sessions.ts';
import { actorOf, changed, type Cloud, type Resource, type Workspace } from './state.ts';

export interface Relay {
  readonly url: string;
  /** Writes into a page as somebody else would: whoever has it open sees it at once. */
  edit(workspace: Workspace, page: Resource, actor: Actor, change: (document: Doc) => void): Promise<void>;
  /** Sends everybody away from a document. */
  shut(workspace: Workspace, resource: Resource): void;
  close(): Promise<void>;
}

/** Milliseconds from a change until the cloud keeps it. */
const KEPT_AFTER = 30;

interface Joined {
  actor: Actor;
}

export async function startRelay(cloud: Cloud): Promise<Relay> {
  const server = new Server<Joined>({
    port: 0,
    address: '127.0.0.1',
    quiet: true,
    stopOnSignals: false,
    debounce: KEPT_AFTER,
    maxDebounce: 10 * KEPT_AFTER,

    async onAuthenticate({ token, documentName, connectionConfig }) {
      const person = sessionOf(cloud, token)?.person;
      const found = person && documentAt(cloud, documentName);
      // An error without a message is a refusal that nobody needs to read in a log.
      if (!found || found.resource.trashed || !found.workspace.members.has(person.id)) throw new Error();
      connectionConfig.readOnly = found.workspace.members.get(person.id) === 'viewer';
      return { actor: actorOf(person) };
    },

    async onLoadDocument({ documentName }) {
      return documentAt(cloud, documentName)?.resource.state ?? undefined;
    },

    async onStoreDocument({ documentName, document, lastContext }) {
      const found = documentAt(cloud, documentName);
      if (found) keep(cloud, found.workspace, found.resource, document, lastContext.actor);
    },

    async onStateless({ document, connection, payload }) {
      document.broadcastStateless(payload, (other) => other !== connection);
    },
  });
  await server.listen();
  const { hocuspocus } = server;

  return {
    url: server.webSocketURL,
    async edit(workspace, page, actor, change) {
      const direct = await hocuspocus.openDirectConnection(nameOf(workspace, page), { actor });
      await direct.transact((document) => {
        change(document);
        document.getMap(PAGE_META_KEY).set(PAGE_WRITER_ENTRY, { actor, at: cloud.clock.instant() });
      });
      await direct.disconnect();
    },
    shut: (workspace, resource) => hocuspocus.closeConnections(nameOf(workspace, resource)),
    close: () => server.destroy(),
  };
}

const nameOf = ({ id: workspaceId }: Workspace, { id: resourceId, contentEpoch: epoch }: Resource): string =>
  relayDocumentName({ workspaceId, resourceId, epoch });

/** The page or canvas behind a document's name, unless that began anew since. */
function documentAt(cloud: Cloud, name: string): { workspace: Workspace; resource: Resource } | undefined {
  const [workspaceId = '', resourceId = ''] = name.split('/');
  const workspace = cloud.workspaces.get(workspaceId);
  const resource = workspace?.resources.get(resourceId);
  if (!workspace || workspace.deleted || !resource) return undefined;
  const hasText = resource.kind === 'markdown' || resource.kind === 'canvas';
  return hasText && nameOf(workspace, resource) === name ? { workspace, resource } : undefined;
}

function keep({ clock }: Cloud, workspace: Workspace, page: Resource, document: Doc, by: Actor): void {
  if (page.kind !== 'markdown') return;
  page.state = encodeStateAsUpdate(document);
  const before = page.history.at(-1)?.after ?? '';
  const after = document.getText(PAGE_TEXT_KEY).toString();
  if (after === before) return;
  const writer = PageWriter.safeParse(document.getMap(PAGE_META_KEY).get(PAGE_WRITER_ENTRY)).data ?? { actor: by };
  const version = page.history.length + 1;
  page.history.push({ id: crypto.randomUUID(), version, before, after, writer, createdAt: clock.instant() });
  // The last words before a page went to the trash are kept with it.
  if (page.trashed) return;
  changed(workspace, {
    kind: 'resource.content_changed',
    resourceId: page.id,
    contentEpoch: page.contentEpoch,
  });
}
