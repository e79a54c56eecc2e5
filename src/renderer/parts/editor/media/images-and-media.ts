/*
 * Puts widgets in place of image syntax, in two sets divided by isPicture: pictures, which the
 * cursor passes over as one unit, and the rest, which become players or link cards. An address can
 * change sides: when a probed picture fails to load, its widget adds the address to failedProbes,
 * probeFailed reports that, and the same source then draws as a link card.
 */
import type { EditorState, Extension, Range, Transaction } from '@codemirror/state';
import { Decoration, type WidgetType } from '@codemirror/view';
import { LinkCardWidget } from './link-card.ts';
import type { EditorContext } from '../options.ts';
import { constructs } from '../preview/constructs.ts';
import type { Stretch } from '../preview/reparsed.ts';
import { classifyMediaUrl, hasImageExtension, isAbsolute } from './classify-media.ts';
import { imageKeys } from './image-keys.ts';
import { failedProbes, imageSource } from './image-state.ts';
import { ImageWidget } from './image-widget.ts';
import { findImages, type ImageMatch } from './picture-syntax.ts';
import { EmbedFrameWidget, MediaWidget } from './players.ts';
import { selectedImage } from './selected-image.ts';

type Context = Pick<EditorContext, 'resolveImage' | 'resolveLinkMeta' | 'onLinkClick'>;

/** Shows pictures, players and previews of web pages in place of their source. */
export function imagesAndMedia({ resolveImage, resolveLinkMeta, onLinkClick }: Context): Extension {
  if (!resolveImage) return [];
  const addressOf = ({ url }: ImageMatch): string => (isAbsolute(url) ? url : resolveImage(url));
  // failedProbes holds addresses as the widget loaded them, so the lookup needs addressOf and not
  // the raw url.
  const isPicture = (state: EditorState, image: ImageMatch): boolean =>
    !classifyMediaUrl(image.url) && !state.field(failedProbes).has(addressOf(image));

  const picture = (state: EditorState, image: ImageMatch, selected: boolean): WidgetType => {
    const { url, alt, width } = image;
    // An absolute address without an image extension may lead to a web page. A relative one is not
    // probed, and shows as missing when it fails.
    const probe = isAbsolute(url) && !hasImageExtension(url);
    const hasCaption = alt !== '' && standsAlone(state, image);
    return new ImageWidget({
      address: addressOf(image),
      alt,
      hasCaption,
      width,
      selected,
      readOnly: state.readOnly,
      probe,
    });
  };
  const player = (image: ImageMatch): WidgetType => {
    const media = classifyMediaUrl(image.url);
    // Only a failed probe gets here without media, as isPicture keeps the other unclassified
    // addresses.
    if (!media) return new LinkCardWidget(image.url, resolveLinkMeta, onLinkClick);
    const { kind, embedUrl } = media;
    const isFile = kind === 'video' || kind === 'audio';
    return isFile ? new MediaWidget(addressOf(image), kind, image.width) : new EmbedFrameWidget(embedUrl);
  };

  return [
    failedProbes,
    imageSource,
    imageKeys,
    constructs({
      find(state, stretch) {
        // Undefined when no picture is selected, which equals no image's start.
        const selected = selectedImage(state)?.from;
        return findImages(state, stretch)
          .filter((image) => isPicture(state, image))
          .map((image) => draw(image, picture(state, image, image.from === selected)));
      },
      changes: (transaction) => probeFailed(transaction) || selectionConcerns(transaction),
      // The cursor passes over a picture without opening it; "Edit as markdown" does that.
      sourceSpans: (state) => sourceSpans(state),
      atomic: true,
    }),
    constructs({
      find: (state, stretch) =>
        findImages(state, stretch)
          .filter((image) => !isPicture(state, image))
          .map((image) => draw(image, player(image))),
      changes: probeFailed,
    }),
  ];
}

const draw = ({ from, to }: Stretch, widget: WidgetType): Range<Decoration> =>
  Decoration.replace({ widget }).range(from, to);

/** Within a sentence there is no room for a caption. */
function standsAlone({ doc }: EditorState, { from, to }: Stretch): boolean {
  // Only list and quote marks may come before the picture, and only blanks after it: "> 1. "
  // passes, "See " does not.
  const line = doc.lineAt(from);
  return (
    /^[\s>*+-]*(?:\d+[.)]\s+)?$/.test(line.text.slice(0, from - line.from)) && !line.text.slice(to - line.from).trim()
  );
}

const sourceSpans = (state: EditorState): readonly Stretch[] => {
  // A read-only editor keeps its pictures drawn even when a range is stored.
  const source = state.readOnly ? null : state.field(imageSource);
  return source ? [source] : [];
};

/** There is no state before when the page has just been shown as source. */
const probeFailed = ({ startState, state }: Transaction): boolean =>
  startState.field(failedProbes, false) !== state.field(failedProbes);

/**
 * Reports only a real change of the selected picture. If it starts at 10 and 3 characters are
 * inserted before it, the mapped 13 equals the new start and the answer is false; going to another
 * picture, or to none, gives true.
 */
const selectionConcerns = ({ startState, state, selection, changes }: Transaction): boolean => {
  if (!selection && changes.empty) return false;
  const before = selectedImage(startState);
  const after = selectedImage(state);
  return before ? !after || changes.mapPos(before.from, 1) !== after.from : after !== undefined;
};
