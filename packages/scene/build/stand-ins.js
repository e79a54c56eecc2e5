// What the library expects of a browser while it loads. The stand-ins exist inside the bundle only, so Node's own
// globals stay as they are.
const nothing = () => {};
const context = { filter: '', measureText: () => ({ width: 0 }) };
const element = () => ({ style: {}, getContext: () => context, setAttribute: nothing, appendChild: nothing });

export const document = {
  createElement: element,
  createElementNS: element,
  documentElement: element(),
  head: element(),
  body: element(),
  addEventListener: nothing,
  querySelector: () => null,
};

export const window = {
  document,
  location: { href: 'http://localhost/', origin: 'http://localhost', search: '' },
  addEventListener: nothing,
  matchMedia: () => ({ matches: false, addEventListener: nothing }),
  devicePixelRatio: 1,
  navigator: globalThis.navigator,
};

export const location = window.location;
export const devicePixelRatio = 1;
export const HTMLElement = class {};
export const Element = HTMLElement;
export const FontFace = class {
  constructor(family) {
    this.family = family;
  }
};

// A merge leaves a timer of a minute behind, which must not keep the process alive.
export const setTimeout = (callback, delay, ...args) => globalThis.setTimeout(callback, delay, ...args).unref();
