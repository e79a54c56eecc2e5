// How the cloud keeps a canvas: its scene, and each image as a blob under the image's file id.
import { strictRecord, z } from '../../util/schema.ts';
import { CanvasFileElement } from '../canvas/canvas.ts';
import { BlobDownload, BlobId } from './cloud-blobs.ts';
import { PageWriter } from '../pages/page-document.ts';
import { ContentEpoch, ResourceId } from '../vocabulary.ts';

/** The scene as the cloud holds it, which may include what another device changed. */
export const CanvasScene = strictRecord({
  resourceId: ResourceId,
  contentEpoch: ContentEpoch,
  elements: z.array(CanvasFileElement),
  /** The images that the cloud holds for this canvas. */
  fileIds: z.array(z.string()),
});
export type CanvasScene = z.infer<typeof CanvasScene>;

export const SaveCanvasRequest = strictRecord({
  version: z.literal(1),
  contentEpoch: ContentEpoch,
  elements: z.array(CanvasFileElement),
  writer: PageWriter,
});
export type SaveCanvasRequest = z.infer<typeof SaveCanvasRequest>;

/** Registers an uploaded image under its file id. */
export const CommitCanvasFileRequest = strictRecord({
  version: z.literal(1),
  fileId: z.string().min(1),
  blobId: BlobId,
  created: z.int().min(0),
});
export type CommitCanvasFileRequest = z.infer<typeof CommitCanvasFileRequest>;

export const CanvasFileReceipt = strictRecord({ resourceId: ResourceId, fileId: z.string() });
export type CanvasFileReceipt = z.infer<typeof CanvasFileReceipt>;

export const CanvasFileDownload = BlobDownload.extend({
  resourceId: ResourceId,
  fileId: z.string(),
  created: z.int().min(0),
});
export type CanvasFileDownload = z.infer<typeof CanvasFileDownload>;
