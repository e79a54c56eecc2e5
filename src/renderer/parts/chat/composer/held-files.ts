import { computed, type Signal, signal } from '@angular/core';
import { MAX_ATTACHMENTS } from '@corvelane/protocol/model/threads/attachment-limits';
import {
  fileMediaType,
  fileRefusal,
  modelRefusal,
  type ReadingModel,
  TOO_MANY_FILES,
  unreadableFilesNote,
} from './attachment-checks.ts';

export interface HeldAttachment {
  id: string;
  file: File;
  type: string;
  /** The picture of an image, released with it. */
  preview: string | null;
}

/** The files that will go with a message. */
export class HeldFiles {
  readonly #held = signal<readonly HeldAttachment[]>([]);
  readonly all = this.#held.asReadonly();
  readonly #model: Signal<ReadingModel>;
  /** With what the model says to each, which may change after the file was attached. */
  readonly cards = computed(() =>
    this.#held().map((held) => ({ ...held, refused: modelRefusal(held.type, this.#model()) })),
  );
  readonly note = computed(() => {
    const refused = this.cards().filter((card) => card.refused);
    return unreadableFilesNote(
      refused.map(({ file }) => file.name),
      this.#model(),
    );
  });

  constructor(model: Signal<ReadingModel>) {
    this.#model = model;
  }

  /** Takes what can be sent, and answers a sentence for everything else. */
  add(files: readonly File[]): string[] {
    const refusals: string[] = [];
    for (const file of files) {
      const held = this.#held().map((attachment) => attachment.file);
      if (held.length >= MAX_ATTACHMENTS) return [...refusals, TOO_MANY_FILES];
      const refusal = fileRefusal(file, held, this.#model());
      if (refusal) refusals.push(refusal);
      else this.hold([file]);
    }
    return refusals;
  }

  /** Without checks, for files that were checked before. */
  hold(files: readonly File[]): void {
    const held = files.map((file): HeldAttachment => {
      const type = fileMediaType(file);
      const preview = type.startsWith('image/') ? URL.createObjectURL(file) : null;
      return { id: crypto.randomUUID(), file, type, preview };
    });
    this.#held.update((all) => [...all, ...held]);
  }

  remove(id: string): void {
    this.#keep((held) => held.id !== id);
  }

  clear(): void {
    this.#keep(() => false);
  }

  #keep(isKept: (held: HeldAttachment) => boolean): void {
    for (const held of this.#held()) if (held.preview && !isKept(held)) URL.revokeObjectURL(held.preview);
    this.#held.update((all) => all.filter(isKept));
  }
}
