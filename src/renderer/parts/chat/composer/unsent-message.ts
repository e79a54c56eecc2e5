import { computed, effect, inject, type Signal, untracked } from '@angular/core';
import { z } from '@corvelane/protocol/util/schema';
import { unsentIn } from '../../../app/engine/chat/chat.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { PickedFiles } from '../../../app/engine/kept-files.ts';
import { MentionChip, sameChip } from './mention-items.ts';

export const UnsentMessage = z.object({ text: z.string(), chips: z.array(MentionChip), files: PickedFiles });
export type UnsentMessage = z.infer<typeof UnsentMessage>;

/** An earlier message stands above what has been written since. */
export function joined(earlier: UnsentMessage, since: UnsentMessage | null): UnsentMessage {
  if (!since) return earlier;
  return {
    text: [earlier.text, since.text].filter((part) => part.trim()).join('\n\n'),
    chips: [...since.chips, ...earlier.chips.filter((chip) => !since.chips.some((other) => sameChip(chip, other)))],
    files: [...since.files, ...earlier.files.filter((file) => !since.files.includes(file))],
  };
}

/**
 * Keeps on this device what somebody writes and has not sent, for when they look at something else meanwhile or the
 * window closes. `take` is given what is left under the name; `isOther`: in place of what was written under another one.
 */
export function keepUnsent(
  name: Signal<string>,
  message: Signal<UnsentMessage | null>,
  take: (left: UnsentMessage | null, isOther: boolean) => void,
): void {
  const engine = inject(EngineService);
  // By then the window knows what the device has.
  const isConnected = computed(() => engine.connectionId() > 0);
  const kept = computed(() => {
    const form = unsentIn(name());
    return isConnected() ? untracked(() => engine.keptForm(form, UnsentMessage)) : null;
  });
  let shown: ReturnType<typeof kept> = null;
  effect(() => {
    const now = kept();
    if (!now) return;
    if (now !== shown) untracked(() => take(now.left, shown !== null));
    shown = now;
    const written = message();
    if (written) now.keep(written);
    else now.drop();
  });
}
