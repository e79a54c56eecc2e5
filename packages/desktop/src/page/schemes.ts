import { wireAddress, type Place } from './wire-address.ts';

// The few parts of the page that this script touches. The DOM's own types would spread to the whole project.
interface Settable {
  crossOrigin?: unknown;
  setAttribute: (name: string, value: unknown) => void;
}
type Class = { prototype: Settable };
interface Page {
  fetch: typeof fetch;
  FontFace: new (family: string, source: unknown, descriptors?: unknown) => object;
  XMLHttpRequest: { prototype: { open: (method: string, address: unknown, ...rest: unknown[]) => void } };
  HTMLIFrameElement: Class;
  HTMLImageElement: Class;
  HTMLStyleElement: Class;
}

/**
 * Translates scheme addresses where the browser refuses them before anybody could redirect the request: fetches,
 * frames, fonts, pictures meant for a canvas. Runs before the page's own scripts.
 */
export function translateSchemes(place: Place): void {
  const page = globalThis as unknown as Page;
  const wire = (address: unknown): string => wireAddress(String(address), place);
  const wireStyle = (css: unknown): string => String(css).replace(/cvl-asset:\/\/[^\s"')]+/g, (found) => wire(found));

  // A method of the page that gets its arguments translated.
  const replaced = <A extends unknown[]>(native: (...args: A) => void, translate: (...args: A) => unknown[]) =>
    function (this: unknown, ...args: A): void {
      native.apply(this, translate(...args) as A);
    };

  const fetchPage = page.fetch;
  page.fetch = (input, init) => {
    if (!(input instanceof Request)) return fetchPage(wire(input), init);
    const address = wire(input.url);
    return fetchPage(address === input.url ? input : new Request(address, input), init);
  };

  const requests = page.XMLHttpRequest.prototype;
  requests.open = replaced(requests.open, (method, address, ...rest) => [method, wire(address), ...rest]);

  // A setter of our own on the class, before the one that it has or inherits.
  const translated = (target: Class, name: string, translate: (value: unknown, element: Settable) => unknown): void => {
    let owner: object = target.prototype;
    while (!Object.hasOwn(owner, name)) owner = Object.getPrototypeOf(owner) as object;
    const native = Object.getOwnPropertyDescriptor(owner, name)!;
    Object.defineProperty(target.prototype, name, {
      ...native,
      set(this: Settable, value: unknown) {
        native.set!.call(this, translate(value, this));
      },
    });
  };
  translated(page.HTMLIFrameElement, 'src', wire);
  translated(page.HTMLImageElement, 'src', (value, image) => (image.crossOrigin ? wire(value) : value));
  translated(page.HTMLStyleElement, 'textContent', wireStyle);

  const frames = page.HTMLIFrameElement.prototype;
  frames.setAttribute = replaced(frames.setAttribute, (name, value) => [
    name,
    name.toLowerCase() === 'src' ? wire(value) : value,
  ]);

  const { FontFace } = page;
  page.FontFace = class extends FontFace {
    constructor(family: string, source: unknown, descriptors?: unknown) {
      super(family, typeof source === 'string' ? wireStyle(source) : source, descriptors);
    }
  };
}
