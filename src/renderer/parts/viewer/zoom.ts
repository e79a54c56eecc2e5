const STEPS = [0.5, 0.67, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5];

export const zoomedIn = (zoom: number): number => STEPS.find((step) => step > zoom) ?? zoom;
export const zoomedOut = (zoom: number): number => STEPS.findLast((step) => step < zoom) ?? zoom;
export const zoomLabel = (zoom: number): string => `${Math.round(zoom * 100)}%`;
