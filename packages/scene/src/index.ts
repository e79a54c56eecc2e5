// Loads the whiteboard library: import it where a canvas is first needed, not at the start of a process.
export * from './checkpoints.ts';
export * from './elements.ts';
export * from './images.ts';
export * from './merge.ts';
export * from './operations.ts';
