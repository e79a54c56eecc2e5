import { init } from 'pptx-preview';

const MARGIN = 64;
const [NARROWEST, WIDEST] = [480, 1100];

function slideSize(available: number): { width: number; height: number } {
  const width = Math.min(WIDEST, Math.max(NARROWEST, available - MARGIN));
  return { width, height: Math.round((width * 9) / 16) };
}

/** Draws the slides below each other, in the width that there is. */
export async function renderPresentation(bytes: ArrayBuffer, into: HTMLElement, available: number): Promise<void> {
  const slides = document.createElement('div');
  await init(slides, { ...slideSize(available), mode: 'list' }).preview(bytes);
  // The view around it scrolls.
  const wrapper = slides.querySelector<HTMLElement>('.pptx-preview-wrapper');
  if (wrapper) Object.assign(wrapper.style, { background: 'transparent', height: 'auto', overflowY: 'visible' });
  into.replaceChildren(slides);
}
