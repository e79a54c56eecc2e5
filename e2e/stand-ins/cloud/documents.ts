// The texts of pages outside the relay: as last stored, and every version of them.
import { DocumentStates, DocumentStatesRequest } from '@corvelane/protocol/model/cloud/cloud-feed';
import { PageHistories, PageHistoriesRequest } from '@corvelane/protocol/model/pages/page-history';
import { bytesToBase64 } from '@corvelane/protocol/util/base64';
import { openWorkspace } from './access.ts';
import { positionOf } from './feed.ts';
import { route, type Route } from './route.ts';
import type { Cloud } from './state.ts';

/**
 * Serves page texts in bulk, either as the last stored state or as the versions after one the
 * device knows. Both routes open the workspace for the person first and then answer page by page,
 * leaving out ids they can't serve instead of refusing the whole request.
 */
export function documentRoutes(cloud: Cloud): Route[] {
  return [
    route(
      'POST /api/workspaces/:id/documents',
      { body: DocumentStatesRequest, answer: DocumentStates },
      ({ body, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id']);
        // Called for its refusal alone: a device whose cursor is no longer known must fetch the
        // manifest before it gets states.
        positionOf(workspace, body.cursor);
        const states = body.resourceIds.flatMap((resourceId) => {
          const { state, trashed, contentEpoch } = workspace.resources.get(resourceId) ?? {};
          // Skips unknown and trashed pages, and those without a stored state, such as a page that
          // has just begun anew.
          return state && contentEpoch && !trashed ? [{ resourceId, contentEpoch, state: bytesToBase64(state) }] : [];
        });
        return { workspaceId: workspace.id, states };
      },
    ),

    route(
      'POST /api/workspaces/:id/history',
      { body: PageHistoriesRequest, answer: PageHistories },
      ({ body, params, person }) => {
        const { resources } = openWorkspace(cloud, person, params['id']);
        const histories = body.pages.flatMap(({ resourceId, after }) => {
          const wanted = resources.get(resourceId)?.history.filter(({ version }) => version > after);
          // With after = 2, versions 3 to 7 in the history and a historyPage of 2, this gives 3
          // and 4 with more = true. A known page with nothing newer gets an empty list and more =
          // false.
          const versions = wanted?.slice(0, cloud.habits.historyPage) ?? [];
          return wanted ? [{ resourceId, versions, more: wanted.length > versions.length }] : [];
        });
        return { histories };
      },
    ),
  ];
}
