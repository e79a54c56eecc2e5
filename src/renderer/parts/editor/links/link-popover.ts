import { syntaxTree } from '@codemirror/language';
import { type EditorState, type Extension, StateField, type Transaction } from '@codemirror/state';
import { EditorView, logException, showTooltip, type Tooltip } from '@codemirror/view';
import type { EditorContext, LinkPopoverContent, Teardown } from '../options.ts';
import { isFollowable } from './addresses.ts';
import { type LinkAtCursor, linkAtCursor, retargetLinkChange } from './link-at-cursor.ts';

type Context = Pick<EditorContext, 'mountLinkPopover' | 'onLinkClick' | 'onWikiLinkClick'>;

interface Popover {
  readonly link: LinkAtCursor;
  readonly readOnly: boolean;
  readonly tooltip: Tooltip;
}

/** Shows where the link under the cursor leads, and lets it be followed, pointed elsewhere or taken off. */
export function linkPopover(context: Context): Extension {
  const { mountLinkPopover } = context;
  if (!mountLinkPopover) return [];

  const open = (state: EditorState): Popover | null => {
    const link = linkAtCursor(state);
    return link && { link, readOnly: state.readOnly, tooltip: tooltipFor(link, mountLinkPopover, context) };
  };
  const popover = StateField.define<Popover | null>({
    create: open,
    update(before, transaction) {
      const { startState, state, docChanged, selection } = transaction;
      const concerned = docChanged || selection || syntaxTree(startState) !== syntaxTree(state);
      if (!concerned && startState.readOnly === state.readOnly) return before;
      return (before && following(before, transaction)) ?? open(state);
    },
    provide: (field) => showTooltip.from(field, (value) => value?.tooltip ?? null),
  });
  return [popover, focusable];
}

/** The popover shows only where the person is, which may be a page for reading too. */
const focusable = EditorView.contentAttributes.of(({ state }) => (state.readOnly ? { tabindex: '0' } : null));

/** The same popover for as long as the cursor stays in the same link, so that what is typed into it stays as well. */
function following(popover: Popover, { changes, state }: Transaction): Popover | null {
  const { link: before, readOnly, tooltip } = popover;
  const link = linkAtCursor(state);
  const isSame =
    link?.target === before.target &&
    link.kind === before.kind &&
    link.autolink === before.autolink &&
    link.pos === changes.mapPos(before.pos, 1) &&
    link.to === changes.mapPos(before.to, -1) &&
    readOnly === state.readOnly;
  if (!isSame) return null;
  const stayed = link.pos === before.pos && link.to === before.to;
  return stayed ? popover : { link, readOnly, tooltip: { ...tooltip, pos: link.pos } };
}

const tooltipFor = (
  link: LinkAtCursor,
  mount: NonNullable<Context['mountLinkPopover']>,
  context: Context,
): Tooltip => ({
  pos: link.pos,
  above: true,
  create(view) {
    const dom = document.createElement('div');
    dom.className = 'cvl-link-popover';
    let unmount: Teardown | undefined;
    try {
      unmount = mount(dom, contentFor(view, link, context));
    } catch (error) {
      logException(view.state, error, 'link popover mount');
    }
    return { dom, offset: { x: 0, y: 6 }, destroy: () => unmount?.() };
  },
});

function contentFor(view: EditorView, link: LinkAtCursor, context: Context): LinkPopoverContent {
  const { target, kind, autolink } = link;
  /** The link may have moved or changed while the popover was open. */
  const edit = (change: (current: LinkAtCursor) => ReturnType<typeof retargetLinkChange>): void => {
    const current = linkAtCursor(view.state);
    if (!view.state.readOnly && current?.target === target && current.kind === kind) {
      view.dispatch({ changes: change(current), userEvent: 'input.format' });
    }
    view.focus();
  };
  return {
    target,
    kind,
    autolink,
    readOnly: view.state.readOnly,
    open: () => followLink(link, context),
    setTarget(text) {
      const wanted = text.trim();
      if (wanted && wanted !== target) edit((current) => retargetLinkChange(view.state, current, wanted));
      else view.focus();
    },
    unlink: () => edit(({ pos, to, label }) => ({ from: pos, to, insert: label })),
    focusEditor: () => view.focus(),
  };
}

export function followLink(
  { kind, href }: LinkAtCursor,
  { onLinkClick, onWikiLinkClick }: Omit<Context, 'mountLinkPopover'>,
): void {
  if (kind === 'page') onWikiLinkClick?.(href);
  else if (isFollowable(href)) onLinkClick?.(href);
}
