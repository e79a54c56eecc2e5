import { Component, inject, input, output } from '@angular/core';
import { type FrameContent, SandboxFrameService } from './sandbox-frame-service.ts';

/** Shows a document of others, which can run scripts and forms but reach nothing. */
@Component({
  selector: 'cvl-sandbox-frame',
  host: { class: 'block min-h-0 grow' },
  template: `
    @for (address of [address()]; track address) {
      @if (address) {
        <iframe
          #frame
          class="block h-full w-full"
          sandbox="allow-scripts allow-forms"
          allow="clipboard-write"
          [title]="label()"
          [src]="address"
          (load)="loaded.emit(frame)"
        ></iframe>
      }
    }
  `,
})
export class SandboxFrame {
  readonly content = input.required<FrameContent | null>();
  readonly label = input.required<string>();
  /** The frame has a document, which waits for its bridge. */
  readonly loaded = output<HTMLIFrameElement>();
  /** Null until there is something to show. */
  readonly address = inject(SandboxFrameService).frameSrc(this.content);
}
