import { EditorState, type Extension, StateEffect, StateField } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView, WidgetType } from '@codemirror/view';
import { lucideFileText, lucideSparkles, lucideUsers } from '@ng-icons/lucide';
import { lineIcon } from '../../editor/blocks/line-icon.ts';
import { type KnownMention, mentionRanges } from './mentions.ts';

export const knowMentions = StateEffect.define<readonly KnownMention[]>();

const ICONS = { page: lucideFileText, agent: lucideUsers, skill: lucideSparkles };

class Pill extends WidgetType {
  readonly kind: KnownMention['kind'];
  readonly token: string;

  constructor(kind: KnownMention['kind'], token: string) {
    super();
    this.kind = kind;
    this.token = token;
  }

  override eq({ kind, token }: Pill): boolean {
    return kind === this.kind && token === this.token;
  }

  toDOM(): HTMLElement {
    const pill = document.createElement('span');
    pill.className = 'cvl-mention cvl-mention-pill';
    pill.dataset['cvlMention'] = this.kind;
    pill.append(lineIcon(ICONS[this.kind], 12), this.token);
    return pill;
  }
}

interface Pills {
  known: readonly KnownMention[];
  drawn: DecorationSet;
}

const drawnIn = (state: EditorState, known: readonly KnownMention[]): DecorationSet =>
  Decoration.set(
    mentionRanges(state.doc.toString(), known).map(({ mention, from, to }) =>
      Decoration.replace({ widget: new Pill(mention.kind, state.sliceDoc(from, to)) }).range(from, to),
    ),
  );

/** Draws the names of what was picked as pills, which the cursor steps over and one deletion takes away. */
export const mentionPills: Extension = StateField.define<Pills>({
  create: () => ({ known: [], drawn: Decoration.none }),
  update(pills, { docChanged, effects, state }) {
    const told = effects.find((effect) => effect.is(knowMentions));
    if (!docChanged && !told) return pills;
    const known = told ? told.value : pills.known;
    return { known, drawn: drawnIn(state, known) };
  },
  provide: (field) => [
    EditorView.decorations.from(field, ({ drawn }) => drawn),
    EditorView.atomicRanges.of((view) => view.state.field(field).drawn),
  ],
});
