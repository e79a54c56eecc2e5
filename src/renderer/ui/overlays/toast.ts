/*
 * Keeps a window-wide list of short messages and draws the newest of them in a corner overlay.
 * `ToastService` owns the list and one timer per toast; `Toaster` renders what the service's
 * filtered signal lets through and reports pointer and focus back, which stops or restarts the
 * timers. A toast leaves the list by its timer, by a button, or when a newer one with a `needed`
 * condition replaces it. The filter can hide a toast earlier, while it is still in the list.
 */
import { createGlobalPositionStrategy, createNoopScrollStrategy, createOverlayRef } from '@angular/cdk/overlay';
import { TemplatePortal } from '@angular/cdk/portal';
import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  Injectable,
  Injector,
  input,
  signal,
  type TemplateRef,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { Button } from '../controls/button.ts';
import { IconButton } from '../controls/icon-button.ts';
import { Icon } from '../icons/icon.ts';
import { Tooltip } from './tooltip.ts';

type ToastKind = 'error' | 'success' | 'info';

export interface ToastAction {
  label: string;
  run: () => void;
  /** The toast is there for as long as this holds, also while its action is under way. The newest one takes the place. */
  needed?: () => boolean;
  /** What it offers has come about in another way: the toast goes. */
  settled?: () => boolean;
  /** The action is under way. */
  busy?: () => boolean;
}

/**
 * Told apart by identity: the timers, the removal and the template's `track` all use the object
 * itself, so two toasts with equal text remain separate.
 */
export interface Toast {
  kind: ToastKind;
  message: string;
  action: ToastAction | undefined;
}

/**
 * Both in milliseconds; a toast with a button stays longer, so that there is time to reach it.
 */
const DURATION = 4500;
const DURATION_WITH_ACTION = 10_000;

/** Short messages about outcomes, in the window's corner. */
@Injectable({ providedIn: 'root' })
export class ToastService {
  /**
   * Holds the hidden toasts as well; their timers go on running.
   */
  readonly #toasts = signal<readonly Toast[]>([]);
  readonly #timers = new Map<Toast, ReturnType<typeof setTimeout>>();
  /** Newest first. */
  readonly toasts = computed(() =>
    this.#toasts().filter(({ action }) => (action?.needed?.() ?? true) && !action?.settled?.()),
  );

  show(kind: ToastKind, message: string, action?: ToastAction): Toast {
    const toast = { kind, message, action };
    // Each `dismiss` puts a new array in the signal, so this loop safely walks the old one.
    if (action?.needed) for (const other of this.#toasts()) if (other.action?.needed) this.dismiss(other);
    this.#toasts.update((toasts) => [toast, ...toasts]);
    this.#start(toast);
    return toast;
  }

  error(message: string, action?: ToastAction): void {
    this.show('error', message, action);
  }

  success(message: string): void {
    this.show('success', message);
  }

  info(message: string): void {
    this.show('info', message);
  }

  dismiss(toast: Toast): void {
    // For a toast that has already gone, all three steps do nothing, so dismissing twice does no
    // harm.
    clearTimeout(this.#timers.get(toast));
    this.#timers.delete(toast);
    this.#toasts.update((toasts) => toasts.filter((other) => other !== toast));
  }

  /**
   * Nothing disappears while somebody reads it or is about to press its button. A pointer that only rests where a toast
   * appears tells of neither.
   */
  hold(): void {
    // The map keeps its entries, and clearing a stopped timer again is harmless, so this can run
    // on every pointer move.
    for (const timer of this.#timers.values()) clearTimeout(timer);
  }

  release(): void {
    // Clears first, because `#start` overwrites the map entry: a timer still running would
    // otherwise be out of reach and end its toast early. Each toast then gets its full time again,
    // not the remainder.
    this.hold();
    for (const toast of this.#toasts()) this.#start(toast);
  }

  #start(toast: Toast): void {
    const duration = toast.action ? DURATION_WITH_ACTION : DURATION;
    // A toast whose `needed` still holds gets another round instead of going. With an action that
    // means a look every 10 seconds; one without `needed` is dismissed at the first.
    this.#timers.set(
      toast,
      setTimeout(() => (toast.action?.needed?.() ? this.#start(toast) : this.dismiss(toast)), duration),
    );
  }
}

const VISIBLE = 3;
const ICONS = { error: 'lucideCircleX', success: 'lucideCircleCheck', info: 'lucideInfo' };

/** Where toasts appear, once in a window: above every layer, and reached from anywhere with Alt+T. */
@Component({
  selector: 'cvl-toaster',
  imports: [Button, Icon, IconButton, Tooltip],
  host: { '(document:keydown)': 'onKey($event)' },
  template: `
    <ng-template #layer>
      <section
        #region
        class="cvl-toaster"
        [style.margin-inline-end.px]="aside()"
        aria-label="Notifications"
        aria-live="polite"
        tabindex="-1"
        (pointermove)="toast.hold()"
        (pointerleave)="toast.release()"
        (focusin)="toast.hold()"
        (focusout)="toast.release()"
      >
        @for (item of visible(); track item) {
          <div
            class="cvl-toast cvl-opens"
            [attr.role]="item.kind === 'error' ? 'alert' : 'status'"
            [attr.data-kind]="item.kind"
          >
            <cvl-icon [name]="icons[item.kind]" />
            <span class="cvl-label">{{ item.message }}</span>
            @if (item.action; as action) {
              <button cvlButton variant="outline" size="sm" [disabled]="action.busy?.() ?? false" (click)="run(item)">
                {{ action.label }}
              </button>
            }
            @if (!item.action?.needed?.()) {
              <button
                cvlIconButton="lucideX"
                small
                iconSize="12"
                cvlTooltip="Dismiss"
                (click)="toast.dismiss(item)"
              ></button>
            }
          </div>
        }
      </section>
    </ng-template>
  `,
})
export class Toaster {
  /** The width at the window's end that toasts leave free. */
  readonly aside = input(0);
  protected readonly toast = inject(ToastService);
  protected readonly icons = ICONS;
  /**
   * With five toasts the three newest show; an older one moves up when a place comes free, if its
   * time has not run out by then.
   */
  protected readonly visible = computed(() => this.toast.toasts().slice(0, VISIBLE));
  private readonly layer = viewChild.required<TemplateRef<unknown>>('layer');
  private readonly region = viewChild<ElementRef<HTMLElement>>('region');

  constructor() {
    const injector = inject(Injector);
    const view = inject(ViewContainerRef);
    const destroyed = inject(DestroyRef);
    // The required `layer` query throws if read before the view exists, so the overlay waits for
    // the first render. The callback has no injection context, which is why the injections stand
    // above it.
    afterNextRender(() => {
      const overlay = createOverlayRef(injector, {
        positionStrategy: createGlobalPositionStrategy(injector).top().right(),
        scrollStrategy: createNoopScrollStrategy(),
      });
      overlay.attach(new TemplatePortal(this.layer(), view));
      overlay.hostElement.classList.add('cvl-toaster-layer');
      destroyed.onDestroy(() => overlay.dispose());
    });
  }

  protected run(item: Toast): void {
    // A toast with `needed` stays while its action runs, and its own condition ends it. Others go
    // before the action starts, so a toast that the action shows does not appear beside the old
    // one.
    if (!item.action?.needed) this.toast.dismiss(item);
    item.action?.run();
  }

  protected onKey(event: KeyboardEvent): void {
    // `code` names the physical key, since Alt can change the character that `key` reports. With
    // no toast visible the key is left to others.
    if (!event.altKey || event.ctrlKey || event.metaKey || event.code !== 'KeyT' || !this.visible().length) return;
    event.preventDefault();
    const region = this.region()?.nativeElement;
    // The first button belongs to the newest toast that has one; without a button the region
    // itself takes the focus.
    (region?.querySelector('button') ?? region)?.focus();
  }
}
