// The whiteboard imports its reader of diagrams at once, though few ever use it, and would show a good deal later for it.
// "browser" in the project's package.json leads that import here.
type Reader = typeof import('@excalidraw/mermaid-to-excalidraw/dist/index.js');

export const parseMermaidToExcalidraw: Reader['parseMermaidToExcalidraw'] = async (...given) =>
  (await import('@excalidraw/mermaid-to-excalidraw/dist/index.js')).parseMermaidToExcalidraw(...given);
