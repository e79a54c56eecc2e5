import { type CanvasFile, ownEntry } from '@corvelane/protocol';
import { MAX_IMAGE_BYTES, SUPPORTED_IMAGE_MIME_TYPES } from '@corvelane/scene';

type RefusalReason = 'malformed_data_url' | 'unsupported_mime' | 'mime_mismatch' | 'too_large' | 'fileId_collision';

export const IMAGE_REFUSAL_SENTENCES: Readonly<Record<RefusalReason, string>> = {
  malformed_data_url: 'An image could not be read and was left out of this canvas.',
  unsupported_mime: 'That file is not an image type this canvas can show.',
  mime_mismatch: 'An image did not match the file type it claims, so it was left out.',
  too_large: `An image is over the ${MAX_IMAGE_BYTES / 2 ** 20} MB limit and was left out.`,
  fileId_collision: 'An image arrived under an id this canvas already uses for different bytes, so it was left out.',
};

/** The message is for logs; people read the sentence of the reason. */
export class CanvasImageRefused extends Error {
  override readonly name = 'CanvasImageRefused';
  readonly reason: RefusalReason;
  readonly fileId: string;

  constructor(reason: RefusalReason, fileId: string, message: string) {
    super(message);
    this.reason = reason;
    this.fileId = fileId;
  }
}

/** An image in the form that the whiteboard takes. */
export type SceneFile = Pick<CanvasFile, 'id' | 'mimeType' | 'dataURL' | 'created'>;

const toSceneFile = ({ id, mimeType, dataURL, created }: CanvasFile): SceneFile => ({
  id,
  mimeType,
  dataURL,
  created,
});

/** Lets an image into a canvas that holds others, or says why not. */
export function acceptCanvasImage(file: CanvasFile, existing: Readonly<Record<string, CanvasFile>>): SceneFile {
  const { id, mimeType, dataURL } = file;
  const refuse = (reason: RefusalReason, message: string): never => {
    throw new CanvasImageRefused(reason, id, message);
  };
  const data = decodeDataUrl(dataURL);
  if (!data) return refuse('malformed_data_url', `"${id}" does not carry a decodable data URL.`);
  if (!SUPPORTED_IMAGE_MIME_TYPES.includes(mimeType)) {
    refuse('unsupported_mime', `"${mimeType}" is not an image type this canvas accepts.`);
  }
  if (data.mimeType !== mimeType) {
    refuse('mime_mismatch', `"${id}" declares "${mimeType}" but its data URL carries "${data.mimeType}".`);
  }
  if (data.size > MAX_IMAGE_BYTES) {
    refuse('too_large', `"${id}" is ${data.size} bytes, over the ${MAX_IMAGE_BYTES}-byte limit.`);
  }
  if ((ownEntry(existing, id)?.dataURL ?? dataURL) !== dataURL) {
    refuse('fileId_collision', `"${id}" already names different bytes in this canvas.`);
  }
  return toSceneFile(file);
}

/** Judges each image once, however often it comes by. */
export class ImageIntake {
  readonly #judged = new Map<string, SceneFile | null>();
  readonly #onRefused: (refusal: CanvasImageRefused) => void;

  constructor(onRefused: (refusal: CanvasImageRefused) => void = () => {}) {
    this.#onRefused = onRefused;
  }

  accepted(files: Readonly<Record<string, CanvasFile>>): Record<string, SceneFile> {
    const images = Object.entries(files).map(([id, file]) => [id, this.#judge({ ...file, id })] as const);
    return Object.fromEntries(images.filter((image): image is [string, SceneFile] => image[1] !== null));
  }

  #judge(file: CanvasFile): SceneFile | null {
    let image = this.#judged.get(file.id);
    if (image === undefined) {
      image = this.#admit(file);
      this.#judged.set(file.id, image);
    }
    return image;
  }

  #admit(file: CanvasFile): SceneFile | null {
    try {
      return acceptCanvasImage(file, {});
    } catch (error) {
      if (!(error instanceof CanvasImageRefused)) throw error;
      this.#onRefused(error);
      return null;
    }
  }
}

function decodeDataUrl(dataURL: string): { mimeType: string; size: number } | null {
  const [head = '', mimeType = ''] = /^data:([^;,]+)(?:;[^;,]+)*;base64,/i.exec(dataURL) ?? [];
  try {
    return head ? { mimeType, size: atob(dataURL.slice(head.length)).length } : null;
  } catch {
    return null;
  }
}
