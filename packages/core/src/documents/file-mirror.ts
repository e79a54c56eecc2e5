import type { PageWriter } from '@corvelane/protocol/model/pages/page-document';
import { ORIGIN_LOCAL_EDITOR, YjsShadowDoc } from './shadow-doc.ts';

/**
 * A page's document as it was when its file was last read or written. What another program changes is told by comparing
 * the file with it, so that what was typed since stays.
 */
export class FileMirror {
  readonly text: string;
  readonly #state: Uint8Array;

  constructor(text: string, state: Uint8Array) {
    this.text = text;
    this.#state = state;
  }

  static of(document: YjsShadowDoc): FileMirror {
    return new FileMirror(document.text(), document.encode());
  }

  /** The mirror of a file that reads otherwise now, and the one edit that led there. */
  reading(text: string): { mirror: FileMirror; edit: Uint8Array } {
    return this.#after((document) => document.takeFromFile(text));
  }

  /** The edit that makes the file's text read as an editor has it, whose own document may be known. */
  typed(text: string, own: Uint8Array | null, writer: PageWriter): Uint8Array {
    return this.#after((document) => document.setText(text, ORIGIN_LOCAL_EDITOR, writer), own).edit;
  }

  /** What an editor knew of a file that is gone. */
  rememberedBy(editor: Uint8Array, text: string): FileMirror {
    return this.#after((document) => document.takeFromFile(text), editor).mirror;
  }

  #after(change: (document: YjsShadowDoc) => void, more?: Uint8Array | null): { mirror: FileMirror; edit: Uint8Array } {
    const document = YjsShadowDoc.fromState(this.#state);
    try {
      if (more) document.applyUpdate(more, ORIGIN_LOCAL_EDITOR);
      const edit = document.editBy(() => change(document));
      return { mirror: FileMirror.of(document), edit };
    } finally {
      document.destroy();
    }
  }
}
