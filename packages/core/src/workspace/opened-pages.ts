/** When this device last opened each page. */
export interface OpenedPages {
  /** A snapshot: later marks do not change it. */
  all(): Readonly<Record<string, string>>;
  mark(path: string, at: string): void;
  markAll(marks: Readonly<Record<string, string>>): void;
  moved(from: string, to: string): void;
  removed(path: string): void;
}

/** A record that lasts as long as its engine. */
export function memoryOpenedPages(): OpenedPages {
  const times = new Map<string, string>();
  const mark = (path: string, at: string): void => void times.set(path, at);
  return {
    mark,
    // Without a prototype, since a page may be called "constructor".
    all: () => Object.assign(Object.create(null) as Record<string, string>, Object.fromEntries(times)),
    markAll: (marks) => Object.entries(marks).forEach(([path, at]) => mark(path, at)),
    moved(from, to) {
      const at = times.get(from);
      if (at === undefined) return;
      times.delete(from);
      mark(to, at);
    },
    removed: (path) => void times.delete(path),
  };
}
