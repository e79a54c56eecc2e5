import { Component, inject, output } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { Panel } from '../ui/layout/panel.ts';
import { AccountSignInFlow } from './account-sign-in-flow.ts';

@Component({
  selector: 'cvl-account-step',
  imports: [Button, Panel],
  providers: [AccountSignInFlow],
  host: { class: 'cvl-ask' },
  template: `
    <div cvlPanel class="cvl-account" [attr.data-phase]="signIn.phase()">
      @switch (signIn.phase()) {
        @case ('idle') {
          <h1>Create a free account</h1>
          <div>
            <button cvlButton size="lg" (click)="signIn.start()">Create account or sign in</button>
            <button cvlButton size="lg" variant="ghost" (click)="skipped.emit()">Skip for now</button>
          </div>
          <p class="cvl-meta">
            You'll finish in your browser, with your email or Google.<br />Corvelane also works without an account.
          </p>
        }
        @case ('waiting') {
          <h1>Continue in your browser</h1>
          <p class="cvl-lead">Sign in there, then come back to this window.</p>
          <p class="flex items-center gap-2" role="status"><i class="cvl-spinner"></i>Waiting for your browser…</p>
          <div>
            <button cvlButton size="lg" variant="outline" (click)="signIn.start()">Open the browser again</button>
            <button cvlButton size="lg" variant="ghost" (click)="skipped.emit()">Skip for now</button>
          </div>
        }
        @case ('failed') {
          <h1>Signing in didn't finish</h1>
          <p class="cvl-lead">You can try again, or carry on without an account.</p>
          <div>
            <button cvlButton size="lg" (click)="signIn.start()">Try again</button>
            <button cvlButton size="lg" variant="ghost" (click)="skipped.emit()">Skip for now</button>
          </div>
        }
      }
    </div>
  `,
})
export class AccountStepComponent {
  readonly skipped = output();
  protected readonly signIn = inject(AccountSignInFlow);
}
