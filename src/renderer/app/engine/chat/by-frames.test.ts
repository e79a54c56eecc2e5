import { afterEach, expect, test, vi } from 'vitest';
import { byFrames } from './by-frames.ts';

afterEach(() => vi.unstubAllGlobals());

test('much that arrives is drawn once a frame, and after a long drawing the window is left alone', () => {
  let now = 0;
  const waiting: (() => void)[] = [];
  const frame = (at: number): void => {
    now = at;
    for (const work of waiting.splice(0)) work();
  };
  vi.stubGlobal('requestAnimationFrame', (work: () => void) => waiting.push(work));
  vi.stubGlobal('performance', { now: () => now });
  const draw = vi.fn<() => void>();
  const wanted = byFrames(draw);
  for (let piece = 0; piece < 100; piece++) wanted();
  expect(draw).not.toHaveBeenCalled();
  frame(16);
  expect(draw).toHaveBeenCalledTimes(1);
  wanted();
  // The page was busy with it until now.
  for (const at of [116, 132, 300]) frame(at);
  expect(draw).toHaveBeenCalledTimes(1);
  frame(332);
  expect(draw).toHaveBeenCalledTimes(2);
  frame(348);
  wanted();
  frame(364);
  expect(draw).toHaveBeenCalledTimes(3);
});
