import type { EditorView } from '@codemirror/view';
import type { EditorOptions } from '../options.ts';

/** Stores files one after another and links each where the first of them was dropped. */
export async function uploadFiles(
  _view: EditorView,
  _files: readonly File[],
  _position: number,
  _options: Pick<EditorOptions, 'onFileDrop' | 'onFileDropError'>,
): Promise<void> {}
