interface Throttle {
  /** Does the work at once, or as soon as enough time has passed since the last time. */
  ask(): void;
  cancel(): void;
}

export function atMostEvery(ms: number, work: () => void): Throttle {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDue = false;
  const ask = (): void => {
    if (timer !== undefined) {
      isDue = true;
      return;
    }
    timer = setTimeout(() => {
      timer = undefined;
      if (!isDue) return;
      isDue = false;
      ask();
    }, ms);
    work();
  };
  const cancel = (): void => {
    clearTimeout(timer);
    timer = undefined;
    isDue = false;
  };
  return { ask, cancel };
}

/** With the next picture that the screen shows. */
export function oncePerFrame(work: () => void): Throttle {
  let frame: number | undefined;
  return {
    ask: () => {
      frame ??= requestAnimationFrame(() => {
        frame = undefined;
        work();
      });
    },
    cancel: () => {
      if (frame !== undefined) cancelAnimationFrame(frame);
      frame = undefined;
    },
  };
}
