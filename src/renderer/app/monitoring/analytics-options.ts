import type { ScrubPlaces } from '@corvelane/shared/scrub-paths';
import type { PageAddress } from './page-addresses.ts';
import { type AnalyticsEvent, scrubAnalyticsEvent } from './scrub-analytics-event.ts';

export type AnalyticsOptions = ReturnType<typeof analyticsOptions>;

/** Their values could tell what the person works on. */
const TELLING_ATTRIBUTES = new Set([
  'href',
  'src',
  'srcset',
  'title',
  'alt',
  'placeholder',
  'aria-label',
  'aria-description',
  'aria-valuetext',
  'data-connector-row',
  'data-done-row',
  'data-file',
  'data-page',
  'data-property',
  'data-schedule',
  'data-target',
]);

interface Window {
  addressOf(address: string): PageAddress;
  isWindowAddress(address: string): boolean;
  placesWithAddresses(): ScrubPlaces;
}

/** How the analytics client works here: it sees what people press, and nothing of what they write or read. */
export const analyticsOptions = (address: string, installId: string, window: Window) => ({
  address,
  defaults: '2025-05-24',
  identity: installId,
  optedOutAtStart: true,
  persistence: 'memory',
  interactions: { maskAllText: true, maskAllAttributes: true },
  pageViews: 'history changes',
  heatmaps: true,
  deadClicks: true,
  exceptions: true,
  performance: false,
  logs: false,
  recording: {
    maskAllInputs: true,
    maskedText: '*',
    requestBodies: false,
    requestHeaders: false,
    console: false,
    requestAddress: (requested: string): string =>
      window.isWindowAddress(requested) ? window.addressOf(requested).url : requested,
    attribute: (name: string, value: string): string =>
      TELLING_ATTRIBUTES.has(name) ? '*'.repeat(value.length) : value,
  },
  beforeSend: (event: AnalyticsEvent): AnalyticsEvent =>
    scrubAnalyticsEvent(event, (told) => window.addressOf(told), window.placesWithAddresses()),
});
