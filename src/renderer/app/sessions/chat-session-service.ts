import { inject, Service } from '@angular/core';
import { FocusKeeper } from '../../ui/behaviour/focus-keeper.ts';
import { DialogHold } from '../../ui/overlays/dialog-hold.ts';
import { EarlyText } from './early-text.ts';

/** Where a message is written. */
interface MessageField {
  focus(): void;
  /** At the cursor, which then stands behind it. */
  insertText(text: string): void;
}

const CHAT = 'chat';

/** Takes whoever asks for the chat to its message. The chat may still have to load, and they may type at once. */
@Service()
export class ChatSessionService {
  readonly #focus = inject(FocusKeeper);
  readonly #dialog = inject(DialogHold);
  readonly #early = new EarlyText();
  #field: MessageField | null = null;

  ask(): void {
    // What somebody types in a dialog is no message.
    if (this.#dialog.active()) return;
    if (this.#field) this.#field.focus();
    else this.#early.listen(CHAT);
  }

  /** The chat does not come. */
  giveUp(): void {
    this.#early.take();
  }

  /** The chat is there, for as long as what this answers is not called. Who went on elsewhere meanwhile stays there. */
  begin(field: MessageField): () => void {
    this.#field = field;
    if (this.#early.hasFocus() || this.#focus.isFree()) field.focus();
    const early = this.#early.take();
    if (early) field.insertText(early);
    return () => {
      if (this.#field === field) this.#field = null;
    };
  }
}
