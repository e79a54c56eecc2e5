/** Where drawing takes longer than this, the person would notice if it went on without a pause. */
const LONG_MS = 50;

/**
 * Answers how to ask for a drawing, which then happens once before the next frame, however often it was asked for. After
 * a long one the window is left alone for twice that time. Where nothing is ever drawn, it happens at once.
 */
export function byFrames(draw: () => void): () => void {
  if (typeof requestAnimationFrame !== 'function') return draw;
  let isDue = false;
  let restsUntil = 0;

  const onFrame = (): void => {
    const begun = performance.now();
    if (begun < restsUntil) return void requestAnimationFrame(onFrame);
    isDue = false;
    draw();
    // By the next frame it is in the page.
    requestAnimationFrame(() => {
      const now = performance.now();
      const took = now - begun;
      restsUntil = took > LONG_MS ? now + 2 * took : 0;
    });
  };
  return () => {
    if (isDue) return;
    isDue = true;
    requestAnimationFrame(onFrame);
  };
}
