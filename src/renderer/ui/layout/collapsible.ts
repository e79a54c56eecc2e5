/*
 * Gives the collapsible directives of the brain library this application's selectors and style
 * classes. The classes here are empty: folding and its state come from the host directives, and
 * the outer one passes on the expanded and disabled inputs and the expandedChange output.
 */
import { BrnCollapsible, BrnCollapsibleContent, BrnCollapsibleTrigger } from '@spartan-ng/brain/collapsible';
import { Directive } from '@angular/core';

/** A part that can be folded away: `cvlCollapsible` round a `cvlCollapsibleTrigger` and its `cvlCollapsibleContent`. */
@Directive({
  selector: '[cvlCollapsible]',
  hostDirectives: [{ directive: BrnCollapsible, inputs: ['expanded', 'disabled'], outputs: ['expandedChange'] }],
})
export class Collapsible {}

/**
 * Limited to button elements, which can take the focus and answer to Enter and Space by
 * themselves.
 */
@Directive({
  selector: 'button[cvlCollapsibleTrigger]',
  hostDirectives: [BrnCollapsibleTrigger],
  host: { class: 'cvl-collapsible-trigger' },
})
export class CollapsibleTrigger {}

@Directive({
  selector: '[cvlCollapsibleContent]',
  hostDirectives: [BrnCollapsibleContent],
  host: { class: 'cvl-collapsible-content' },
})
export class CollapsibleContent {}

export const COLLAPSIBLE = [Collapsible, CollapsibleTrigger, CollapsibleContent] as const;
