import type { ConnectedPosition } from '@angular/cdk/overlay';

export type Align = 'start' | 'center' | 'end';

const GAP = 4;

/** Below its origin, or above it where there is no room. */
export const belowOrAbove = (align: Align = 'start'): ConnectedPosition[] => [
  { originX: align, overlayX: align, originY: 'bottom', overlayY: 'top', offsetY: GAP },
  { originX: align, overlayX: align, originY: 'top', overlayY: 'bottom', offsetY: -GAP },
];

/** Beside its origin, as a submenu stands. */
export const besideOrBack: ConnectedPosition[] = [
  { originX: 'end', overlayX: 'start', originY: 'top', overlayY: 'top', offsetX: GAP, offsetY: -5 },
  { originX: 'start', overlayX: 'end', originY: 'top', overlayY: 'top', offsetX: -GAP, offsetY: -5 },
];
