import { toText } from '../src/window/wire-text.ts';

/** The colours of the page's own icon, drawn in the given size once the page has nothing better to do. */
export async function iconPixels(size: number): Promise<string | undefined> {
  if (document.readyState !== 'complete') {
    await new Promise((resolve) => addEventListener('load', resolve, { once: true }));
  }
  await new Promise((resolve) => requestIdleCallback(resolve));
  const link = document.querySelector<HTMLLinkElement>('link[rel=icon]');
  const canvas = new OffscreenCanvas(size, size).getContext('2d');
  if (!link || !canvas) return undefined;
  const icon = new Image();
  icon.src = link.href;
  await icon.decode();
  canvas.drawImage(icon, 0, 0, size, size);
  return toText(new Uint8Array(canvas.getImageData(0, 0, size, size).data));
}
