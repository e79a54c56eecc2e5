import { DestroyRef, DOCUMENT, inject, Service } from '@angular/core';
import { documentBasename, pageBasename } from '@corvelane/protocol';
import { keyOf } from '@corvelane/protocol/util/chord';
import { DialogHold } from '../../ui/overlays/dialog-hold.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { isTextEntryTarget } from '../commands/chords.ts';
import { CommandRegistry } from '../commands/command-registry.ts';
import { EngineService } from '../engine/engine-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { overlays } from '../parts.ts';
import { holdKeysForDialog } from './typed-ahead.ts';
import { WindowStart } from './window-start.ts';

/** Every key press that no part of the window has used for itself. */
@Service()
export class WindowKeys {
  readonly #start = inject(WindowStart);
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #ui = inject(UiStateService);
  readonly #commands = inject(CommandRegistry);
  readonly #toast = inject(ToastService);
  readonly #dialog = inject(DialogHold);

  constructor() {
    // By hand, because a listener in a template would have the whole window checked at each letter typed.
    const window = inject(DOCUMENT).defaultView!;
    const wantedDialog = () => overlays.find(({ wanted }) => wanted(this.#ui));
    const press = (event: KeyboardEvent): void => {
      const before = wantedDialog();
      this.press(event);
      const dialog = wantedDialog();
      if (dialog && dialog !== before) holdKeysForDialog(window, () => dialog.wanted(this.#ui));
    };
    window.addEventListener('keydown', press);
    inject(DestroyRef).onDestroy(() => window.removeEventListener('keydown', press));
  }

  press(event: KeyboardEvent): void {
    if (this.#start.onboarding() !== false || event.defaultPrevented) return;
    const key = keyOf(event);
    const held = event.metaKey || event.ctrlKey;
    const isForPalette = held && !event.shiftKey && (key === 'k' || key === 'p');
    const isForSearch = held && event.shiftKey && key === 'f';
    const isFinding = this.#ui.paletteOpen() || this.#ui.searchOpen();
    if (this.#dialog.active() && !(isFinding && (isForPalette || isForSearch))) return;
    if (isForPalette) {
      event.preventDefault();
      if (event.repeat) return;
      this.#ui.searchOpen.set(false);
      this.#ui.paletteOpen.update((open) => !open);
    } else if (held && key === 's' && !isTextEntryTarget(event.target)) {
      event.preventDefault();
      if (!event.repeat) this.#tellWhetherSaved();
    } else {
      if (isForSearch) this.#ui.paletteOpen.set(false);
      this.#commands.dispatch(event);
    }
  }

  #tellWhetherSaved(): void {
    if (this.#engine.engineExited()) return this.#start.offerToReopen(this.#engine.unavailableSentence());
    const [canvas] = Object.keys(this.#settings.unsavedDrawings());
    if (canvas)
      return this.#toast.error(`“${documentBasename(canvas)}” is not saved yet. What you drew is kept on this device.`);
    const page = this.#engine.unsavedPage();
    if (!page) return this.#toast.info('Already saved. Corvelane autosaves as you type.');
    const kept = page.isNowhere ? 'Your text is here alone: this device is full.' : 'Your text is kept on this device.';
    const why = page.waitsForChoice ? 'is not saved: choose first which text to keep.' : `is not saved yet. ${kept}`;
    this.#toast.error(`“${pageBasename(page.path)}” ${why}`);
  }
}
