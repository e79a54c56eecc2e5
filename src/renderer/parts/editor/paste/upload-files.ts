import type { EditorView } from '@codemirror/view';
import { frontmatterEnd } from '../core/frontmatter.ts';
import type { EditorOptions } from '../options.ts';
import { fileLink } from './file-link.ts';
import { addUploads, removeUpload, uploadPosition, uploads } from './upload-placeholders.ts';

/** Stores files one after another and links each where the first of them was dropped. */
export async function uploadFiles(
  view: EditorView,
  files: readonly File[],
  position: number,
  { onFileDrop, onFileDropError }: Pick<EditorOptions, 'onFileDrop' | 'onFileDropError'>,
): Promise<void> {
  if (!onFileDrop || !files.length || view.state.readOnly) return;
  const start = Math.max(position, frontmatterEnd(view.state.doc));
  view.dispatch({ effects: addUploads.of({ position: start, files }) });
  for (const file of files) {
    try {
      link(view, file, await onFileDrop(file));
    } catch (error) {
      console.warn('A file could not be added', error);
      view.dispatch({ effects: removeUpload.of(file) });
      onFileDropError?.(file);
    }
  }
}

function link(view: EditorView, file: File, path: string): void {
  const { doc, selection } = view.state;
  const position = uploadPosition(view.state.field(uploads), file);
  if (position === null) return;
  const before = position > 0 && doc.sliceString(position - 1, position) !== '\n' ? '\n' : '';
  const insert = `${before}${fileLink(file, path)}\n`;
  const { main } = selection;
  view.dispatch({
    changes: { from: position, insert },
    effects: removeUpload.of(file),
    ...(main.empty && main.head === position && { selection: { anchor: position + insert.length } }),
    userEvent: 'input.drop',
  });
}
