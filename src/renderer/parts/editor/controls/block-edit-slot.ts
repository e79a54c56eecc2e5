import type { BlockEditContent, Mount, Teardown } from '../options.ts';

const SLOT_CLASS = 'cvl-block-edit';

/** Adds the place where a block's edit button shows while the pointer is over the block. */
export function mountBlockEditSlot(block: HTMLElement, mount: Mount<BlockEditContent>, edit: () => void): Teardown {
  const slot = document.createElement('div');
  slot.className = SLOT_CLASS;
  block.append(slot);
  return mount(slot, { edit });
}

/** Whether an event is for the edit button, so that the block leaves it alone. */
export const isInBlockEditSlot = ({ target }: Event): boolean =>
  target instanceof Element && target.closest(`.${SLOT_CLASS}`) !== null;
