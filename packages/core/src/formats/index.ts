export * from './extract.ts';
export * from './is-text.ts';
export * from './office.ts';
export * from './refusals.ts';
export * from './writable.ts';
