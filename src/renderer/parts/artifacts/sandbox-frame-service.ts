import { computed, effect, inject, Service, type Signal, signal } from '@angular/core';
import { DomSanitizer, type SafeResourceUrl } from '@angular/platform-browser';
import { sandboxDocumentUrl } from '@corvelane/protocol/model/pages/artifacts';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { type FrameBridge, frameDocument } from './frame-document.ts';

export interface FrameContent {
  html: string;
  bridge: FrameBridge;
}

export class SandboxDocumentError extends Error {
  readonly code: string;

  constructor(code: string) {
    super(`the sandboxed document was refused: ${code}`);
    this.code = code;
  }
}

/** Gives documents of others an address of their own, which can be opened once. */
@Service()
export class SandboxFrameService {
  readonly #bridge = inject(BRIDGE);
  readonly #sanitizer = inject(DomSanitizer);

  /**
   * The address for a frame, which is null until the document is ready. Each address needs a new frame element: one that
   * has shown such a document is not let anywhere else.
   */
  frameSrc(content: () => FrameContent | null): Signal<SafeResourceUrl | null> {
    const address = signal<SafeResourceUrl | null>(null);
    const wanted = computed(content, { equal: (a, b) => a?.html === b?.html && sameBridge(a?.bridge, b?.bridge) });
    effect((onCleanup) => {
      const document = wanted();
      let held: string | undefined;
      let isCurrent = true;
      onCleanup(() => {
        isCurrent = false;
        address.set(null);
        if (held) this.#revoke(held);
      });
      if (!document) return;
      const minted = this.mint(document.html, document.bridge).then((token) => {
        if (!isCurrent) return this.#revoke(token);
        held = token;
        address.set(this.#sanitizer.bypassSecurityTrustResourceUrl(sandboxDocumentUrl(token)));
      });
      inBackground('Preparing a sandboxed document', minted);
    });
    return address.asReadonly();
  }

  async mint(html: string, bridge: FrameBridge): Promise<string> {
    const answer = await this.#bridge.registerSandboxDocument(frameDocument(html, bridge));
    if (!answer.ok) throw new SandboxDocumentError(answer.code);
    return answer.token;
  }

  #revoke(token: string): void {
    inBackground('Withdrawing a sandboxed document', this.#bridge.revokeSandboxDocument(token));
  }
}

const sameBridge = (a?: FrameBridge, b?: FrameBridge): boolean => JSON.stringify(a) === JSON.stringify(b);
