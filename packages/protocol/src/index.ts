export * from './model/vocabulary.ts';
export * from './util/schema.ts';
