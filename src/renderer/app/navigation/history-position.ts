import { computed, signal } from '@angular/core';

/**
 * Where the window stands among the screens it has shown. The browser is asked, since it alone knows of its own keys
 * and gestures, and of frames inside a screen, whose steps do not count here.
 */
export function historyPosition(history: Navigation) {
  const read = () => {
    const screens = history.entries().filter((entry) => entry.sameDocument);
    const depth = Math.max(
      0,
      screens.findIndex(({ key }) => key === history.currentEntry?.key),
    );
    return { depth, length: Math.max(1, screens.length), screens };
  };
  const position = signal(read());
  history.addEventListener('currententrychange', () => position.set(read()));

  function goTo(entry: NavigationHistoryEntry | undefined): void {
    // A screen with unsaved edits may refuse to go.
    if (entry) history.traverseTo(entry.key).finished?.catch(() => {});
  }
  const depth = computed(() => position().depth);
  const length = computed(() => position().length);
  return {
    depth,
    length,
    canGoBack: computed(() => depth() > 0),
    canGoForward: computed(() => depth() < length() - 1),
    back: (): void => goTo(position().screens[depth() - 1]),
    forward: (): void => goTo(position().screens[depth() + 1]),
  };
}
