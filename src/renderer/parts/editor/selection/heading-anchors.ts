/*
 * Puts a copy button at the end of the headings on screen whose syntax node is an `ATXHeading`.
 * The syntax tree says where a heading is, the outline parser reads its text from that one line,
 * and the widget hands the text to the callback when pressed. Without a callback the extension is
 * empty.
 */
import type { Extension, Range } from '@codemirror/state';
import { Decoration, WidgetType } from '@codemirror/view';
import { lucideLink } from '@ng-icons/lucide';
import { extractOutline } from '../../../app/sessions/outline.ts';
import { lineIcon } from '../blocks/line-icon.ts';
import type { EditorContext } from '../options.ts';
import { eachBlock } from '../preview/each-block.ts';
import { visibleDecorations } from '../preview/visible.ts';

type Copy = NonNullable<EditorContext['onCopyHeadingLink']>;

/** Puts a button behind each heading that copies a link to it. */
export const headingAnchors = ({ onCopyHeadingLink: copy }: Pick<EditorContext, 'onCopyHeadingLink'>): Extension =>
  copy
    ? visibleDecorations(({ state, visibleRanges }) => {
        const anchors: Range<Decoration>[] = [];
        for (const visible of visibleRanges) {
          eachBlock(state, visible, ({ name, from }) => {
            if (!name.startsWith('ATXHeading')) return;
            const line = state.doc.lineAt(from);
            const [heading] = extractOutline(line.text);
            // A heading for which the outline finds no entry gets no button, as there would be
            // nothing to link to.
            if (heading) anchors.push(anchor(heading.text, copy).range(line.to));
          });
        }
        // The set is built without sorting, so the anchors have to be collected in document order.
        return Decoration.set(anchors);
      })
    : [];

/**
 * Side 1 draws the button after a cursor at the end of the line.
 */
const anchor = (heading: string, copy: Copy): Decoration =>
  Decoration.widget({ widget: new AnchorWidget(heading, copy), side: 1 });

class AnchorWidget extends WidgetType {
  readonly #heading: string;
  readonly #copy: Copy;

  constructor(heading: string, copy: Copy) {
    super();
    this.#heading = heading;
    this.#copy = copy;
  }

  /**
   * The listener calls the callback that its widget was built with, so a different callback needs
   * a new button.
   */
  override eq(other: AnchorWidget): boolean {
    return other.#heading === this.#heading && other.#copy === this.#copy;
  }

  override toDOM(): HTMLElement {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'cvl-heading-anchor';
    button.title = 'Copy a link to this heading';
    button.ariaHidden = 'true'; // no part of what the heading says; the outline offers the same
    button.tabIndex = -1;
    button.append(lineIcon(lucideLink, 12));
    // Acting on the press and cancelling its default leaves the focus and the selection where they
    // were.
    button.addEventListener('mousedown', (event) => {
      event.preventDefault();
      if (event.button === 0) this.#copy(this.#heading);
    });
    return button;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}
