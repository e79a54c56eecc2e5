import { afterNextRender, Component, effect, inject } from '@angular/core';
import { Toaster } from '../ui/overlays/toast.ts';
import { BRIDGE } from './bridge.ts';
import { EngineService } from './engine/engine-service.ts';
import { Frame } from './frame/frame.ts';
import { PartOutlet } from './frame/part-outlet.ts';
import { UiStateService } from './navigation/ui-state-service.ts';
import { EngineUnavailable } from './start/engine-unavailable.ts';
import { WindowStart } from './start/window-start.ts';
import { WindowKeys } from './start/window-keys.ts';
import { ProviderWatch } from './start/provider-watch.ts';
import { InstalledThemes } from './theme/installed-themes.ts';
import { ThemeService } from './theme/theme-service.ts';

/** The window: the first start, the workspace, or why there is none. */
@Component({
  selector: 'cvl-app',
  imports: [EngineUnavailable, Frame, PartOutlet, Toaster],
  template: `
    @if (start.onboarding()) {
      <ng-container cvlPart="onboarding" (finished)="start.onOnboardingFinished($event)" />
    } @else if (start.shellReady()) {
      <cvl-frame />
    } @else if (engine.engineExited()) {
      <cvl-engine-unavailable />
    } @else {
      <p class="grid h-full place-items-center text-muted-foreground">Opening workspace…</p>
    }
    <cvl-toaster [aside]="ui.rightPanelOpen() ? ui.rightPanelWidth() : 0" />
  `,
})
export class AppComponent {
  protected readonly start = inject(WindowStart);
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);

  constructor() {
    inject(WindowKeys);
    inject(ProviderWatch);
    inject(InstalledThemes);
    const bridge = inject(BRIDGE);
    const { mode } = inject(ThemeService);
    effect(() => bridge.showFramesIn(mode()));
    afterNextRender(() => bridge.windowReady());
  }
}
