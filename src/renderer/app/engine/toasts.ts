import type { ToastService } from '../../ui/toast.ts';

export type Toasts = Pick<ToastService, 'show' | 'error' | 'success' | 'info'>;
