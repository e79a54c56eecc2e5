import { DestroyRef, DOCUMENT, inject, Service } from '@angular/core';
import { documentBasename, ownEntry } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { artifactAccess } from './artifact-access.ts';
import { type BridgeHandle, openArtifactBridge } from './artifact-bridge.ts';
import { PORT_MESSAGE } from './frame-document.ts';
import type { FrameAccess } from './frame-methods.ts';
import { KeptState } from './kept-state.ts';
import { fileScopes } from './scopes.ts';

interface ArtifactFrame extends Pick<FrameAccess, 'scopes' | 'domains' | 'localAddresses'> {
  frame: HTMLIFrameElement;
  artifactPath: string;
}

interface PluginViewFrame {
  frame: HTMLIFrameElement;
  pluginId: string;
  viewId: string;
  file: string | null;
}

const none = (): readonly string[] => [];

/** Connects frames with the workspace, and keeps what the person allowed each artifact. */
@Service()
export class ArtifactBridgeService {
  readonly #engine = inject(EngineService);
  readonly #access = artifactAccess(this.#engine);
  readonly #settings = inject(SettingsService);
  readonly #toast = inject(ToastService);
  /** By frame, so that a document that is shown again reads what the last one left, stored or not. */
  readonly #states = new Map<string, KeptState>();

  constructor() {
    const flush = (): void => this.#states.forEach((state) => void state.flush());
    const window = inject(DOCUMENT).defaultView!;
    window.addEventListener('pagehide', flush);
    const stop = this.#engine.onReconnect(flush);
    inject(DestroyRef).onDestroy(() => {
      window.removeEventListener('pagehide', flush);
      stop();
    });
  }

  attach({ frame, artifactPath, ...reach }: ArtifactFrame): BridgeHandle {
    return this.#connect(frame, {
      ...reach,
      via: artifactPath,
      approvedDomains: this.#settings.approvedDomains,
      approvedLocalAddresses: () => this.approvedLocalAddresses(artifactPath),
      state: this.#stateOf(
        artifactPath,
        documentBasename(artifactPath),
        () => this.#access.artifactStateRead(artifactPath),
        (text) => this.#access.artifactStateWrite(artifactPath, text),
      ),
    });
  }

  attachPluginView({ frame, pluginId, viewId, file }: PluginViewFrame): BridgeHandle {
    const via = `${pluginId}/${viewId}`;
    const scopes = fileScopes(file);
    return this.#connect(frame, {
      via,
      scopes: () => scopes,
      file,
      domains: none,
      localAddresses: none,
      approvedDomains: none,
      approvedLocalAddresses: none,
      state: this.#stateOf(
        via,
        pluginId,
        () => this.#engine.pluginViewStateRead(pluginId, viewId),
        (text) => this.#engine.pluginViewStateWrite(pluginId, viewId, text),
      ),
      invokeExport: (name, args) => this.#engine.invokePluginExport(pluginId, name, args),
    });
  }

  /** The folders that the person added to the artifact's own one. */
  grantedScopes(artifactPath: string): readonly string[] {
    return ownEntry(this.#settings.artifactGrants(), artifactPath) ?? [];
  }

  grant(artifactPath: string, scopes: readonly string[]): Promise<void> {
    return this.#settings.setArtifactGrants(artifactPath, scopes);
  }

  revoke(artifactPath: string): Promise<void> {
    return this.grant(artifactPath, []);
  }

  approvedDomains(): readonly string[] {
    return this.#settings.approvedDomains();
  }

  async approveDomains(domains: readonly string[]): Promise<void> {
    for (const domain of domains) await this.#settings.grantDomain(domain);
  }

  approvedLocalAddresses(artifactPath: string): readonly string[] {
    return ownEntry(this.#settings.artifactLocalAddresses(), artifactPath) ?? [];
  }

  approveLocalAddresses(artifactPath: string, addresses: readonly string[]): Promise<void> {
    const approved = new Set([...this.approvedLocalAddresses(artifactPath), ...addresses]);
    return this.#settings.setArtifactLocalAddresses(artifactPath, [...approved]);
  }

  revokeLocalAddresses(artifactPath: string): Promise<void> {
    return this.#settings.setArtifactLocalAddresses(artifactPath, []);
  }

  #connect({ contentWindow }: HTMLIFrameElement, access: FrameAccess): BridgeHandle {
    if (!contentWindow) return { close: () => {} };
    const { port1, port2 } = new MessageChannel();
    const handle = openArtifactBridge(access, { ...this.#engine, ...this.#access }, port1);
    contentWindow.postMessage(PORT_MESSAGE, '*', [port2]); // a sandboxed frame has no origin to name
    return handle;
  }

  #stateOf(via: string, name: string, read: () => Promise<string>, write: (text: string) => Promise<unknown>) {
    const onFailure = (error: unknown): void =>
      this.#toast.error(`What “${name}” remembers could not be saved yet. ${errorSentence(error)}`);
    const state = this.#states.get(via) ?? new KeptState({ read, write, onFailure });
    this.#states.set(via, state);
    return state;
  }
}
