/*
 * Brings the time formatters into templates, with empty text for a null, undefined or empty value.
 * The two impure pipes run at each change detection and hand the shared clock's minute to the
 * formatter as the present time.
 */
import { inject, Pipe, type PipeTransform } from '@angular/core';
import { ClockService } from '../behaviour/clock.ts';
import { clockLabel, clockTitle, formatRelativeTime } from './time.ts';

// Not pure, where the text changes with the clock though the value stays.

@Pipe({ name: 'relativeTime', pure: false })
export class RelativeTimePipe implements PipeTransform {
  readonly #clock = inject(ClockService);
  transform(iso: string | null | undefined): string {
    return iso ? formatRelativeTime(iso, this.#clock.minute()) : '';
  }
}

@Pipe({ name: 'clockLabel', pure: false })
export class ClockLabelPipe implements PipeTransform {
  readonly #clock = inject(ClockService);
  transform(iso: string | null | undefined): string {
    return iso ? clockLabel(iso, this.#clock.minute()) : '';
  }
}

/**
 * Stays pure, since a full date reads the same whatever the present time is.
 */
@Pipe({ name: 'clockTitle' })
export class ClockTitlePipe implements PipeTransform {
  transform(iso: string | null | undefined): string {
    return iso ? clockTitle(iso) : '';
  }
}
