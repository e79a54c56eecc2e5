/** What the frame asks of the window. */
interface FrameCall {
  id: number;
  method: string;
  args: unknown[];
  /** Positions of `args` that are no data, such as a function, and stay in the frame. */
  lost: number[];
}

export type FrameAnswer =
  | { id: number; value: unknown }
  | { id: number; error: { name: string; message: string } }
  | { key: string; path: string };

/** What the frame of a plugin's view has beside every other's. */
export interface FrameView {
  file: string | null;
}

/**
 * Gives a frame's document `window.cvl`. It runs there as text, so it uses nothing but its arguments and what every
 * page has, and no object spread either, for which the build calls a helper.
 */
export function frameScript(portMessage: string, patienceMs: number, view: FrameView | null): void {
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const watchers = new Map<string, (path: string) => void>();
  let calls = 0;
  let keys = 0;

  const hear = ({ data }: MessageEvent<FrameAnswer>): void => {
    if ('key' in data) {
      watchers.get(data.key)?.(data.path);
      return;
    }
    const call = waiting.get(data.id);
    waiting.delete(data.id);
    if ('error' in data) call?.reject(Object.assign(new Error(data.error.message), { name: data.error.name }));
    else call?.resolve(data.value);
  };
  const connected = new Promise<MessagePort>((resolve, reject) => {
    const late = setTimeout(() => reject(new Error('The workspace bridge did not connect.')), patienceMs);
    const take = ({ source, data, ports: [port] }: MessageEvent): void => {
      if (source !== window.parent || data !== portMessage || !port) return;
      window.removeEventListener('message', take);
      clearTimeout(late);
      port.onmessage = hear;
      resolve(port);
    };
    window.addEventListener('message', take);
  });
  connected.catch(() => {}); // each call tells its own caller

  const isData = (value: unknown): boolean => {
    try {
      structuredClone(value);
      return true;
    } catch {
      return false;
    }
  };
  const call = async (method: string, ...args: unknown[]): Promise<unknown> => {
    const port = await connected;
    return new Promise((resolve, reject) => {
      const id = ++calls;
      waiting.set(id, { resolve, reject });
      const lost = args.flatMap((arg, index) => (isData(arg) ? [] : [index]));
      const sent = args.map((arg, index) => (lost.includes(index) ? null : arg));
      port.postMessage({ id, method, args: sent, lost } satisfies FrameCall);
    });
  };

  const cvl = {
    version: 3,
    search: (query: unknown) => call('search', query),
    readPage: (path: unknown) => call('readPage', path),
    listPages: (prefix: unknown) => call('listPages', prefix),
    frontmatter: (prefix: unknown) => call('frontmatter', prefix),
    write: (path: unknown, markdown: unknown) => call('write', path, markdown),
    watch: (prefixes: unknown, changed: (path: string) => void): (() => void) => {
      const key = `w${++keys}`;
      watchers.set(key, changed);
      const list = Array.isArray(prefixes) ? prefixes : prefixes === undefined || prefixes === null ? [] : [prefixes];
      call('watch', list, key).catch(console.warn);
      return () => {
        watchers.delete(key);
        call('unwatch', key).catch(console.warn);
      };
    },
    state: { get: () => call('stateGet'), set: (value: unknown) => call('stateSet', value) },
    fetch: (url: unknown, init: unknown) => call('fetch', String(url), init),
  };
  const plugin = { invoke: (name: unknown, args: unknown) => call('pluginInvoke', String(name), args) };
  Object.assign(window, { cvl: view ? Object.assign(cvl, { plugin, view }) : cvl });
}
