import { Directive, input } from '@angular/core';

/** A quiet line that says what happened or goes on: in a conversation, above a page, in place of a failed screen. */
@Directive({
  selector: '[timelineMarker], timeline-marker',
  host: { 'data-slot': 'marker', '[attr.data-variant]': 'variant()' },
})
export class TimelineMarker {
  readonly variant = input<'default' | 'separator' | 'border'>('default');
}

@Directive({ selector: '[timelineMarkerContent], timeline-marker-content', host: { 'data-slot': 'marker-content' } })
export class TimelineMarkerContent {}

@Directive({
  selector: '[timelineMarkerIcon], timeline-marker-icon',
  host: { 'data-slot': 'marker-icon', 'aria-hidden': 'true' },
})
export class TimelineMarkerIcon {}

export const TIMELINE_MARKER = [TimelineMarker, TimelineMarkerContent, TimelineMarkerIcon] as const;
