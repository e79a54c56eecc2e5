/*
 * Turns four components into the mount functions that the editor's options ask for, each of which
 * passes its content on to `mountInEditor` as the `content` input.
 */
import type { ApplicationRef, Injector, Type } from '@angular/core';
import type { EditorOptions, Mount } from '../options.ts';
import { BlockEditButton } from './block-edit-button.ts';
import { BubbleHighlight } from './bubble-highlight.ts';
import { LinkPopover } from './link-popover.ts';
import { mountInEditor } from './mount-in-editor.ts';
import { TableBar } from './table-bar.ts';

type Controls = Required<
  Pick<EditorOptions, 'mountLinkPopover' | 'mountTableBar' | 'mountBlockEdit' | 'mountBubbleHighlight'>
>;

/** The floating controls, as `createEditor` takes them. */
export function editorControls(application: ApplicationRef, injector: Injector): Controls {
  // The compiler does not compare `Content` with the component's own input, so whoever adds a pair
  // below has to see that both agree.
  const mount =
    <Content>(component: Type<unknown>): Mount<Content> =>
    (element, content) =>
      mountInEditor(application, injector, element, component, { content });
  return {
    mountLinkPopover: mount(LinkPopover),
    mountTableBar: mount(TableBar),
    mountBlockEdit: mount(BlockEditButton),
    mountBubbleHighlight: mount(BubbleHighlight),
  };
}
