const ENTRY = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^\s)]+))\s*\)(?:\s+format\([^)]*\))?/g;

/**
 * Leaves the addresses out of a font's source list that the page's policy would refuse, so that it loads from the
 * others. A list of one kind alone stays as it is, as does one that holds anything else.
 */
export function loadableSource(source: string, base: string): string {
  if (source.replace(ENTRY, '').replace(/[\s,]/g, '')) return source;
  const entries = Array.from(source.matchAll(ENTRY), ([entry, ...addresses]) => ({
    entry,
    remote: isRemote(addresses.find((address) => address !== undefined) ?? '', base),
  }));
  const own = entries.filter(({ remote }) => !remote);
  return own.length === 0 || own.length === entries.length ? source : own.map(({ entry }) => entry).join(', ');
}

/** The page itself may come from an address of this kind, on this computer. */
function isRemote(address: string, base: string): boolean {
  const url = URL.parse(address, base);
  return url !== null && /^https?:$/.test(url.protocol) && url.origin !== URL.parse(base)?.origin;
}

/** Has every font that the window makes look for its files in this way. */
export function useLoadableFontSources(window: typeof globalThis, base: string): void {
  window.FontFace = class extends window.FontFace {
    constructor(family: string, source: string | BufferSource, descriptors?: FontFaceDescriptors) {
      super(family, typeof source === 'string' ? loadableSource(source, base) : source, descriptors);
    }
  };
}
