import { StateEffect, StateField } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView, WidgetType } from '@codemirror/view';

class UploadWidget extends WidgetType {
  readonly file: File;

  constructor(file: File) {
    super();
    this.file = file;
  }

  override eq(other: UploadWidget): boolean {
    return other.file === this.file;
  }

  override toDOM(): HTMLElement {
    const element = document.createElement('span');
    element.className = 'cvl-upload-placeholder';
    element.textContent = `Adding ${this.file.name}…`;
    return element;
  }
}

export const addUploads = StateEffect.define<{ position: number; files: readonly File[] }>();
export const removeUpload = StateEffect.define<File>();

const isOf = (file: File, { spec }: Decoration): boolean => (spec.widget as UploadWidget).file === file;

/** Where files will be linked that are still being stored. They move with the text around them. */
export const uploads = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update: (before, { changes, effects }) =>
    effects.reduce((placeholders, effect) => {
      if (effect.is(removeUpload))
        return placeholders.update({ filter: (_from, _to, value) => !isOf(effect.value, value) });
      if (!effect.is(addUploads)) return placeholders;
      const { position, files } = effect.value;
      const add = files.map((file) => Decoration.widget({ widget: new UploadWidget(file), side: 1 }).range(position));
      return placeholders.update({ add });
    }, before.map(changes)),
  provide: (field) => EditorView.decorations.from(field),
});

/** Null once the text around it is gone. */
export function uploadPosition(placeholders: DecorationSet, file: File): number | null {
  for (const cursor = placeholders.iter(); cursor.value; cursor.next())
    if (isOf(file, cursor.value)) return cursor.from;
  return null;
}
