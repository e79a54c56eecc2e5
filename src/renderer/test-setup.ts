// For what hangs. A limit that a busy machine can reach would fail what works.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

// What the test's document lacks. Nothing is laid out there, so nothing changes its size or scrolls.
globalThis.ResizeObserver ??= class {
  observe(): void {}
  unobserve(): void {}
  disconnect(): void {}
};
// No moment there is quiet: what a window loads in one would outlive the test.
globalThis.requestIdleCallback ??= () => 0;
if (!('scrollIntoView' in Element.prototype)) Object.assign(Element.prototype, { scrollIntoView() {} });
if (!('navigation' in globalThis)) {
  Object.assign(globalThis, {
    navigation: Object.assign(new EventTarget(), { currentEntry: null, entries: () => [] }),
  });
}
