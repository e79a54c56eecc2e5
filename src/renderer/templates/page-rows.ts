interface PageRow {
  path: string;
  name: string;
  depth: number;
  folder: boolean;
}

/** The content of a template as the lines of a tree. */
export const pageRows = (paths: readonly string[]): PageRow[] =>
  paths.map((path) => {
    const segments = path.split('/');
    const name = segments.at(-1)!;
    return {
      path,
      name: name.replace(/\.(?:md|excalidraw)$/, ''),
      depth: segments.length - 1,
      folder: !/.\.\w+$/.test(name) || paths.some((other) => other.startsWith(`${path}/`)),
    };
  });
