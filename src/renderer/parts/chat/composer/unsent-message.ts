import { computed, effect, inject, type Signal, untracked } from '@angular/core';
import { z } from '@corvelane/protocol/util/schema';
import { unsentIn } from '../../../app/engine/chat/chat.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { PickedFiles } from '../../../app/engine/kept-files.ts';
import type { KeptForm } from '../../../app/engine/kept-forms.ts';
import type { ComposerSubmission } from './composer.ts';
import { MentionChip, sameChip } from './mention-items.ts';

export const UnsentMessage = z.object({ text: z.string(), chips: z.array(MentionChip), files: PickedFiles });
export type UnsentMessage = z.infer<typeof UnsentMessage>;

export const messageOf = ({ message: text, chips, attachments }: ComposerSubmission): UnsentMessage => ({
  text,
  chips: [...chips],
  files: attachments.map(({ file }) => file),
});

/** An earlier message stands above what has been written since. */
export function joined(earlier: UnsentMessage, since: UnsentMessage | null): UnsentMessage {
  if (!since) return earlier;
  return {
    text: [earlier.text, since.text].filter((part) => part.trim()).join('\n\n'),
    chips: [...since.chips, ...earlier.chips.filter((chip) => !since.chips.some((other) => sameChip(chip, other)))],
    files: [...since.files, ...earlier.files.filter((file) => !since.files.includes(file))],
  };
}

interface Writing {
  /** What the message is kept as. A new conversation gets another name as soon as something is sent. */
  readonly name: Signal<string>;
  /** Whom it is for: with another one, the message that is written changes too. */
  readonly conversation: Signal<string>;
  readonly message: Signal<UnsentMessage | null>;
  /** Given what is left under the name; `isOther`: in place of what was written to another conversation. */
  readonly take: (left: UnsentMessage | null, isOther: boolean) => void;
}

/**
 * Keeps on this device what somebody writes and has not sent, for when they look at something else meanwhile or the
 * window closes.
 */
export function keepUnsent({ name, conversation, message, take }: Writing): void {
  const engine = inject(EngineService);
  // By then the window knows what the device has.
  const isConnected = computed(() => engine.connectionId() > 0);
  const form = computed(() => {
    const kept = unsentIn(name());
    return isConnected() ? untracked(() => engine.keptForm(kept, UnsentMessage)) : null;
  });
  let shown: { form: KeptForm<UnsentMessage>; conversation: string } | null = null;
  let noted: UnsentMessage | null | undefined;
  const note = (written: UnsentMessage | null): void => {
    // A conversation that was deleted does not get its message back.
    if (!shown || written === noted) return;
    noted = written;
    if (written) shown.form.keep(written);
    else shown.form.drop();
  };

  effect(() => {
    const now = form();
    if (!now) return;
    const [before, to] = [shown, conversation()];
    const isOther = before !== null && before.conversation !== to;
    const isRenamed = before !== null && before.form !== now;
    if (isRenamed) note(isOther ? untracked(message) : null);
    shown = { form: now, conversation: to };
    if (now !== before?.form) {
      noted = undefined;
      untracked(() => take(now.left, isOther));
    }
    note(message());
  });
}
