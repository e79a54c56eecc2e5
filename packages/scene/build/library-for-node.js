import { setCustomTextMetricsProvider } from '@excalidraw/element';
import { lineWidth } from './text-width.js';

setCustomTextMetricsProvider({ getLineWidth: lineWidth });

export * from './library.js';
