// The manifest, the feed of changes after it, and the signal that the feed has grown.
import {
  CHANGE_SIGNAL_EVENT,
  ChangeFeed,
  SYNC_ANSWER_VERSION,
  WorkspaceManifest,
  type ChangeFeedItem,
} from '@corvelane/protocol/model/cloud/cloud-feed';
import { openWorkspace } from './access.ts';
import { storageOf } from './blobs.ts';
import { refuse } from './refusal.ts';
import { plainRoute, route, type Route } from './route.ts';
import { sessionOf } from './sessions.ts';
import type { Cloud, Follower, Workspace } from './state.ts';
import { entryOf, liveIn } from './tree.ts';

/** Holds what needs encoding in an address. */
const cursorAt = ({ id }: Workspace, position: number): string => `${id.slice(0, 8)}+/${position}==`;

/**
 * Gives the number of feed items the device has already read, which is also the index of the next
 * one. It may equal the feed's length, when nothing is new, but not lie below what was forgotten.
 * A missing or malformed cursor becomes -1 and is refused.
 */
export function positionOf(workspace: Workspace, cursor = ''): number {
  const position = Number(/^.{8}\+\/(\d+)==$/.exec(cursor)?.[1] ?? -1);
  const isKnown = position >= workspace.forgotten && position <= workspace.feed.length;
  // Building the cursor again and comparing catches what the pattern lets through: one from
  // another workspace, or a position written as "007".
  return isKnown && cursor === cursorAt(workspace, position) ? position : refuse('snapshot_required');
}

const versioned = { version: SYNC_ANSWER_VERSION } as const;

export function feedRoutes(cloud: Cloud): Route[] {
  // With the habit on, an item shows its resource as it is now, not as it was at the time of the
  // change. Items without a resource pass unchanged.
  const asRead = (workspace: Workspace, item: ChangeFeedItem): ChangeFeedItem => {
    const now = cloud.habits.entriesAsRead && 'resource' in item && workspace.resources.get(item.resource.id);
    return now ? { ...item, resource: entryOf(now) } : item;
  };

  return [
    route('GET /api/workspaces/:id/manifest', { answer: WorkspaceManifest }, ({ params, person }) => {
      const workspace = openWorkspace(cloud, person, params['id']);
      return {
        ...versioned,
        workspaceId: workspace.id,
        entries: liveIn(workspace).map(entryOf),
        cursor: cursorAt(workspace, workspace.feed.length),
        relayUrl: cloud.relay!.url,
        storage: storageOf(workspace),
      };
    }),

    route('GET /api/workspaces/:id/changes', { answer: ChangeFeed }, ({ params, query, person }) => {
      const workspace = openWorkspace(cloud, person, params['id']);
      const from = positionOf(workspace, query.get('cursor') ?? '');
      const items = workspace.feed.slice(from, from + cloud.habits.feedPage);
      // With 5 items, a feedPage of 2 and a cursor at 2, the answer holds the items at 2 and 3,
      // the new cursor is at 4, and more is true.
      const reached = from + items.length;
      return {
        ...versioned,
        workspaceId: workspace.id,
        items: items.map((item) => asRead(workspace, item)),
        cursor: cursorAt(workspace, reached),
        more: reached < workspace.feed.length,
      };
    }),

    plainRoute('GET /api/workspaces/:id/changes/events', ({ request, params }, response) => {
      // A plain route is not handed a person, so the session is read from the cookie here.
      const session = sessionOf(cloud, request.headers.cookie);
      if (!session) return { status: 401 };
      const { followers } = openWorkspace(cloud, session.person, params['id']);
      const follower: Follower = {
        signal() {
          // Looked up at each signal, so the habit also takes effect on streams that are already
          // open.
          if (!cloud.habits.signals) return;
          // A comment and an event of another name come first, so a device has to pick out the
          // signal by its name. The signal carries no change; the device reads those from the
          // feed.
          response.write(`: still here\n\nevent: seen\ndata: {}\n\nevent: ${CHANGE_SIGNAL_EVENT}\ndata: {}\n\n`);
        },
        hangUp: () => response.end(),
      };
      // Written at once, so the device gets its headers before the first change happens.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(': listening\n\n');
      followers.add(follower);
      // The one place where a follower is removed. It covers both ends: hangUp only ends the
      // response, and a device may also drop the connection itself.
      response.on('close', () => followers.delete(follower));
    }),
  ];
}
