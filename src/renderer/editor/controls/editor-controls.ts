import type { ApplicationRef, Injector } from '@angular/core';
import type { EditorOptions } from '../options.ts';

type Controls = Pick<EditorOptions, 'mountLinkPopover' | 'mountTableBar' | 'mountBlockEdit' | 'mountBubbleHighlight'>;

/** The floating controls, as `createEditor` takes them. */
export const editorControls = (_application: ApplicationRef, _injector: Injector): Controls => ({});
