import { type Extension, Prec } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { EditorContext } from '../options.ts';
import { uploadFiles } from './upload-files.ts';
import { uploads } from './upload-placeholders.ts';

/** Takes files that are pasted or dropped onto the page. */
export function fileDrop(context: Pick<EditorContext, 'onFileDrop' | 'onFileDropError'>): Extension {
  if (!context.onFileDrop) return [];
  const take = (view: EditorView, data: DataTransfer | null, position: number | null): boolean => {
    const files = [...(data?.files ?? [])];
    if (!files.length || view.state.readOnly) return false;
    void uploadFiles(view, files, position ?? view.state.selection.main.from, context);
    return true;
  };
  return [
    uploads,
    Prec.high(
      EditorView.domEventHandlers({
        paste: ({ clipboardData }, view) => take(view, clipboardData, null),
        drop: ({ dataTransfer, clientX: x, clientY: y }, view) => take(view, dataTransfer, view.posAtCoords({ x, y })),
        dragover(event, view) {
          if (!view.state.readOnly && event.dataTransfer?.types.includes('Files')) event.preventDefault();
        },
      }),
    ),
  ];
}
