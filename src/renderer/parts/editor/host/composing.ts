import type { EditorView } from '@codemirror/view';

/** Tells when an input method begins a word, and when the editor has all of it. */
export function followComposing({ contentDOM }: EditorView, tell: (composing: boolean) => void): void {
  let ending: ReturnType<typeof setTimeout> | undefined;
  contentDOM.addEventListener('compositionstart', () => {
    clearTimeout(ending);
    tell(true);
  });
  contentDOM.addEventListener('compositionend', () => {
    // The editor reads the word from the page only after this event.
    ending = setTimeout(() => tell(false));
  });
}
