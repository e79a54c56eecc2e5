import { DestroyRef, effect, inject, resource, type ResourceRef } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';

const QUIET_MS = 200;

/** Calls back once a burst of changes of the file is over. */
export function onFileChange(path: () => string | undefined, changed: () => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const engine = inject(EngineService);
  const changedAt = (paths: readonly string[] = []): void => {
    const mine = path();
    if (mine === undefined || !paths.includes(mine)) return;
    clearTimeout(timer);
    timer = setTimeout(changed, QUIET_MS);
  };
  const stops = [
    engine.onPageWritten((written) => changedAt([written])),
    engine.onEngineEvent((event) => {
      if (event.type === 'page.changed') changedAt([event.path]);
      if (event.type === 'tree.changed') changedAt(event.paths);
    }),
  ];
  effect(() => {
    path();
    clearTimeout(timer); // a new file is read anyway
  });
  inject(DestroyRef).onDestroy(() => {
    clearTimeout(timer);
    for (const stop of stops) stop();
  });
}

/**
 * What a file holds, which is read from its address. When the file changes it is read again, and until then the old
 * content stays. Without a path there is nothing to read.
 */
export function fileContent<T>(
  path: () => string | undefined,
  read: (url: string, signal: AbortSignal, path: string) => Promise<T>,
): ResourceRef<T | undefined> {
  const { fileUrl } = inject(EngineService);
  const content = resource({
    params: path,
    loader: ({ params, abortSignal }) => read(fileUrl(params), abortSignal, params),
  });
  onFileChange(path, () => content.reload());
  return content;
}
