// A picture shown before has its place on the page before it has loaded, also after a restart.

interface Size {
  readonly width: number;
  readonly height: number;
}

const KEY = 'picture-sizes';
const MOST = 500;
const LONGEST_ADDRESS = 1000;

let sizes: Map<string, Size> | undefined;

export const pictureSize = (address: string): Size | undefined => (sizes ??= stored()).get(address);

export function rememberPictureSize(address: string, { width, height }: Size): void {
  const before = pictureSize(address);
  if (!sizes || address.length > LONGEST_ADDRESS || (before?.width === width && before.height === height)) return;
  sizes.delete(address);
  sizes.set(address, { width, height });
  const [oldest] = sizes.keys();
  if (sizes.size > MOST && oldest !== undefined) sizes.delete(oldest);
  store(sizes);
}

function stored(): Map<string, Size> {
  try {
    const entries = JSON.parse(localStorage.getItem(KEY) ?? '[]') as [string, number, number][];
    return new Map(entries.map(([address, width, height]) => [address, { width, height }]));
  } catch {
    // A page without storage, or one that was written by another version, begins anew.
    return new Map();
  }
}

function store(all: ReadonlyMap<string, Size>): void {
  try {
    localStorage.setItem(
      KEY,
      JSON.stringify(Array.from(all, ([address, { width, height }]) => [address, width, height])),
    );
  } catch {
    // Without room or storage they last as long as the window.
  }
}
