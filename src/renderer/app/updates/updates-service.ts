import { computed, DestroyRef, inject, Service, signal } from '@angular/core';
import type { UpdateState } from '@corvelane/shared/bridge/system';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';

/** Whether there is a newer version, as the shell last said. */
@Service()
export class UpdatesService {
  readonly #bridge = inject(BRIDGE);
  readonly #toast = inject(ToastService);
  readonly #state = signal<UpdateState>({ status: 'idle' });
  readonly #engaged = signal(false);

  readonly state = this.#state.asReadonly();
  readonly pill = computed(() => {
    const { status } = this.#state();
    if (status === 'available') return this.#engaged() ? 'downloading' : 'available';
    return status === 'ready' ? status : null;
  });
  /** Of the update that waits for a restart. */
  readonly version = computed(() => {
    const state = this.#state();
    return state.status === 'ready' ? state.version : '';
  });

  constructor() {
    let pushed = false;
    const stop = this.#bridge.onUpdateState((state) => {
      pushed = true;
      this.#apply(state);
    });
    inject(DestroyRef).onDestroy(stop);
    void this.#bridge
      .updateState()
      .catch((): UpdateState => ({ status: 'idle' }))
      .then((state) => {
        if (!pushed) this.#apply(state);
      });
  }

  /** The person has asked about the update, and from now on sees how it gets on. */
  engage(): void {
    this.#engaged.set(true);
  }

  /** The application ends and starts again as the new version. */
  install(): void {
    if (this.#state().status !== 'ready') return;
    this.#bridge.installUpdate().catch((error: unknown) => {
      console.error('the update could not be installed', error);
      this.#toast.error('The update could not be installed.');
    });
  }

  #apply(state: UpdateState): void {
    this.#state.set(state);
    if (state.status === 'idle' || state.status === 'error') this.#engaged.set(false);
  }
}
