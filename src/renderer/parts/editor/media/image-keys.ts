import { type Extension, Prec } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import { selectedImage } from './selected-image.ts';

/** From a picture selected with Shift and an arrow key, Tab leads to what it offers; Escape leads back. */
export const imageKeys: Extension = Prec.high(
  keymap.of([
    {
      key: 'Tab',
      run({ state, dom }) {
        const control = selectedImage(state) && dom.querySelector<HTMLElement>('.cvl-image-selected button');
        control?.focus();
        return Boolean(control);
      },
    },
  ]),
);
