export * from './extract.ts';
export * from './is-text.ts';
export * from './no-text-error.ts';
export * from './office.ts';
export * from './writable.ts';
