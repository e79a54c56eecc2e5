/*
 * Patches the page's fetch, requests, frames, images, styles and fonts so that scheme addresses
 * become wire addresses before the browser sees them. Calls and property setters are wrapped on
 * the prototypes, so elements made earlier are covered too, but only for what is set after this
 * has run.
 */
import { wireAddress, type Place } from '../src/origin/wire-address.ts';

/**
 * Translates scheme addresses where the browser refuses them before anybody could redirect the request: fetches,
 * frames, fonts, pictures meant for a canvas. Runs before the page's own scripts.
 */
export function translateSchemes(place: Place): void {
  const wire = (address: unknown): string => wireAddress(String(address), place);
  const wireStyle = (css: unknown): string => String(css).replace(/cvl-asset:\/\/[^\s"')]+/g, wire);

  const fetchPage = window.fetch;
  window.fetch = (input, init) => {
    if (!(input instanceof Request)) return fetchPage(wire(input), init);
    const address = wire(input.url);
    // An unchanged address passes the original request on; otherwise the new one takes its method,
    // headers and body from it.
    return fetchPage(address === input.url ? input : new Request(address, input), init);
  };
  translateCall(XMLHttpRequest.prototype, 'open', ([method, address, ...rest]) => [method, wire(address), ...rest]);
  translateCall(HTMLIFrameElement.prototype, 'setAttribute', ([name, value]) => [
    name,
    String(name).toLowerCase() === 'src' ? wire(value) : value,
  ]);
  translateSetter(HTMLIFrameElement.prototype, 'src', wire);
  // The setter reads crossOrigin at that moment, so it must be set before src.
  translateSetter(HTMLImageElement.prototype, 'src', (value, image) => (image.crossOrigin ? wire(value) : value));
  translateSetter(HTMLStyleElement.prototype, 'textContent', wireStyle);

  const { FontFace } = window;
  window.FontFace = class extends FontFace {
    constructor(family: string, source: string | BufferSource, descriptors?: FontFaceDescriptors) {
      super(family, typeof source === 'string' ? wireStyle(source) : source, descriptors);
    }
  };
}

function translateCall<T extends object>(prototype: T, name: keyof T, translate: (args: unknown[]) => unknown[]): void {
  const native = prototype[name] as (...args: unknown[]) => unknown;
  const translated = function (this: T, ...args: unknown[]): unknown {
    return native.apply(this, translate(args));
  };
  Object.defineProperty(prototype, name, { value: translated, configurable: true, writable: true });
}

/** Gives the class a setter before the one that it has or inherits. */
function translateSetter<T extends object>(prototype: T, name: keyof T, translate: (value: unknown, on: T) => unknown) {
  let owner: object = prototype;
  // textContent, for one, belongs to Node; defining the wrapper on the given prototype leaves
  // other nodes alone.
  while (!Object.hasOwn(owner, name)) owner = Object.getPrototypeOf(owner) as object;
  const native = Object.getOwnPropertyDescriptor(owner, name)!;
  Object.defineProperty(prototype, name, {
    ...native,
    // The getter stays native, so reading src gives the translated address.
    set(this: T, value: unknown) {
      native.set!.call(this, translate(value, this));
    },
  });
}
