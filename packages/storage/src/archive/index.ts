export * from './bundle-files.ts';
export * from './caps.ts';
export * from './download.ts';
export * from './extract.ts';
export * from './open-source.ts';
export * from './temp-folders.ts';
