import type { ToastService } from '../../ui/overlays/toast.ts';

export type Toasts = Pick<ToastService, 'show' | 'error' | 'success' | 'info'>;
