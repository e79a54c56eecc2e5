import type { EditorState, Line, Range } from '@codemirror/state';
import { Decoration, type EditorView } from '@codemirror/view';

export interface Block {
  readonly from: number;
  readonly to: number;
}

/** The lines of a block that are on screen. A block may be long, and each key asks. */
export function* visibleLines({ state, visibleRanges }: EditorView, block: Block): Generator<Line> {
  for (const { from, to } of visibleRanges) {
    const end = Math.min(to, block.to);
    if (end < block.from || block.to < from) continue;
    yield* linesBetween(state, Math.max(from, block.from), end);
  }
}

function* linesBetween({ doc }: EditorState, from: number, to: number): Generator<Line> {
  for (let line = doc.lineAt(from); ; line = doc.line(line.number + 1)) {
    yield line;
    if (line.to >= to) return;
  }
}

const decorations = new Map<string, Decoration>();

export function lineClass(line: Line, classes: string): Range<Decoration> {
  let decoration = decorations.get(classes);
  if (!decoration) decorations.set(classes, (decoration = Decoration.line({ class: classes })));
  return decoration.range(line.from);
}
