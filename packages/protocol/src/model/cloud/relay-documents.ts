import { strictRecord, z } from '../../util/schema.ts';
import { ContentEpoch, ResourceId, WorkspaceId } from '../vocabulary.ts';

/** One live document at the relay: a page's text or a canvas's room, in one generation of its content. */
export const RelayDocument = strictRecord({ workspaceId: WorkspaceId, resourceId: ResourceId, epoch: ContentEpoch });
export type RelayDocument = z.infer<typeof RelayDocument>;

export const relayDocumentName = ({ workspaceId, resourceId, epoch }: RelayDocument): string =>
  `${workspaceId}/${resourceId}/${epoch}`;
