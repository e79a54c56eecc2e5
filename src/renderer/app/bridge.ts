import { InjectionToken } from '@angular/core';
import type { Bridge } from '@corvelane/shared/bridge';

export type { Bridge, DeviceState } from '@corvelane/shared/bridge';

export const BRIDGE = new InjectionToken<Bridge>('bridge', {
  factory: () => (globalThis as unknown as { corvelane: Bridge }).corvelane,
});
