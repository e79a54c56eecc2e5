// The versions of files that are neither pages nor canvases.
import {
  CommitFileVersionRequest,
  FileDownload,
  FileVersionReceipt,
} from '@corvelane/protocol/model/cloud/cloud-blobs';
import { openLive } from './access.ts';
import { downloadOf, uploadedFor, type Blob } from './blobs.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { changed, type Cloud, type Resource, type Workspace } from './state.ts';
import { headOf } from './tree.ts';
import { receipt } from './workspaces.ts';

/**
 * Appends uploaded bytes to a file as its next version and announces this in the workspace's feed.
 * The commit route and the by-path write both go through here, and the feed's sequence number
 * comes back for the receipt. The push has to come before headOf, which reads the resource for the
 * new head.
 */
export function commitVersion({ clock }: Cloud, workspace: Workspace, resource: Resource, blob: Blob): number {
  resource.versions.push({ blob, modifiedAt: clock.instant() });
  return changed(workspace, {
    kind: 'resource.version_committed',
    resourceId: resource.id,
    head: headOf(resource),
  });
}

export function fileVersionRoutes(cloud: Cloud): Route[] {
  return [
    route(
      'POST /api/resources/:id/versions',
      { body: CommitFileVersionRequest, answer: FileVersionReceipt },
      ({ body, params, person }) => {
        const { workspace, resource } = openLive(cloud, person, params['id'], 'editor');
        if (resource.kind !== 'file') refuse('not_a_file');
        // Versions are only appended, so their count is the latest version's number. A device
        // commits the first with expectedVersion 0; if two exist, it must send 2 and gets
        // fileVersion 3. One that missed a version is refused.
        if (resource.versions.length !== body.expectedVersion) refuse('version_conflict');
        // The upload is looked up only once the kind and the version fit.
        const sequence = commitVersion(cloud, workspace, resource, uploadedFor(cloud, resource.id, body.blobId));
        return {
          ...receipt(workspace, body, sequence),
          resourceId: resource.id,
          fileVersion: resource.versions.length,
        };
      },
    ),

    route('GET /api/resources/:id/versions/:version', { answer: FileDownload }, ({ params, person }) => {
      const { resource } = openLive(cloud, person, params['id']);
      const fileVersion = Number(params['version']);
      // Versions count from 1 and the array from 0. Version 0, one past the end, or text that is
      // no number finds nothing and is refused.
      const { blob } = resource.versions[fileVersion - 1] ?? refuse('not_found');
      return { ...downloadOf(cloud, blob), resourceId: resource.id, fileVersion };
    }),
  ];
}
