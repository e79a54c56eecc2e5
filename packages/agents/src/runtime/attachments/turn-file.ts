// A file that came with a message: uploaded to the conversation, or mentioned in the workspace.
import { classifyFile, type EngineClient, type ModelInput, type WorkspaceFileType } from '@corvelane/protocol';
import { mediaTypeFor } from '@corvelane/protocol/util/media-type';
import type { FileUIPart } from 'ai';
import type { ThreadStore } from '../../threads/store.ts';

/** Where the files of one turn come from, and what the turn already made of them. */
export interface FileSource {
  readonly engine: EngineClient;
  readonly store: ThreadStore;
  readonly threadId: string;
  /** What the model is given in place of a file part, by the file's address. */
  readonly resolved: Map<string, Promise<unknown>>;
  /** Tells the person about a file that the model could not be given. */
  warn(sentence: string): void;
  readonly seenFolderNotes: Set<string>;
  /** What the model reads, when that is known. */
  readonly inputs?: readonly ModelInput[] | undefined;
}

export type FileKind = WorkspaceFileType | 'markdown' | 'canvas';

export interface TurnFile {
  readonly part: FileUIPart;
  readonly name: string;
  readonly kind: FileKind;
  readonly label: 'Attached' | 'Mentioned';
  /** Known for uploads. */
  readonly size?: number;
}

const MEDIA_KINDS: readonly FileKind[] = ['image', 'audio', 'video'];
const NO_TEXT: readonly FileKind[] = ['audio', 'video', 'unknown'];

/** By the name, or by the media type where the name says nothing. */
export function kindOf(name: string, mediaType = mediaTypeFor(name)): FileKind {
  const kind = classifyFile(name);
  if (kind !== 'unknown') return kind;
  if (mediaType === 'application/pdf') return 'pdf';
  return MEDIA_KINDS.find((media) => mediaType.startsWith(`${media}/`)) ?? 'unknown';
}

export const hasNoText = (kind: FileKind): boolean => NO_TEXT.includes(kind);

/** Whether the engine can take text out of it. */
export const hasExtract = (kind: FileKind): boolean => !hasNoText(kind) && kind !== 'image' && kind !== 'canvas';
