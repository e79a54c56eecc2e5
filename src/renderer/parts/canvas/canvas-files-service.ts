import { DOCUMENT, inject, InjectionToken } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { type CanvasFiles, canvasFiles } from './canvas-files.ts';

export const CANVAS_FILES = new InjectionToken<CanvasFiles>('canvas files', {
  factory: () =>
    canvasFiles(inject(EngineService), inject(ToastService), inject(SettingsService), inject(DOCUMENT).defaultView!),
});
