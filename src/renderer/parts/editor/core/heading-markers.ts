/*
 * Marks the lines where headings begin, so that their line numbers get a class for the heading's
 * level. `find` collects the markers of one stretch: the field runs it over the whole document at
 * first, then leaves it to `followParse` to use it for updates.
 */
import { type EditorState, type Range, RangeSet, StateField } from '@codemirror/state';
import { GutterMarker, lineNumberMarkers } from '@codemirror/view';
import { eachBlock } from '../preview/each-block.ts';
import { followParse, reparsed, type Stretch } from '../preview/reparsed.ts';

class HeadingMarker extends GutterMarker {
  override readonly elementClass: string;
  constructor(level: number) {
    super();
    this.elementClass = `cvl-gutter-h${level}`;
  }
}

/**
 * One shared marker for each level, with level 1 at index 0.
 */
const MARKERS = [1, 2, 3, 4, 5, 6].map((level) => new HeadingMarker(level));
const HEADING = /^(?:ATX|Setext)Heading([1-6])$/;

function find(state: EditorState, { from, to }: Stretch): readonly Range<GutterMarker>[] {
  const found = new Map<number, Range<GutterMarker>>();
  eachBlock(state, { from, to }, ({ name, from: start }) => {
    const level = HEADING.exec(name)?.[1];
    // A heading belongs to the stretch it starts in; one that merely reaches into it is left out.
    if (!level || start < from || start >= to) return;
    const line = state.doc.lineAt(start).from;
    if (!found.has(line)) found.set(line, MARKERS[Number(level) - 1]!.range(line));
  });
  return [...found.values()];
}

const markers = StateField.define<RangeSet<GutterMarker>>({
  // `RangeSet.of` is not asked to sort, so `find` has to return its markers in document order.
  create: (state) => RangeSet.of([...find(state, { from: 0, to: state.doc.length })]),
  update: (before, transaction) => followParse(before, transaction, find),
  provide: (field) => lineNumberMarkers.from(field),
});

/** Lets the numbers of heading lines stand at the height of the heading's text. */
export const headingMarkers = [reparsed, markers];
