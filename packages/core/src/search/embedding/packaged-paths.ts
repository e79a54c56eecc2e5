// A packaged application may lie in one archive, with a companion folder for what has to be a real file.
const APP_ARCHIVE = 'app.archive';
const COMPANION = `${APP_ARCHIVE}.unpacked`;

/** Where a file of the archive lies as a real file; any other path stays as it is. */
export const unpackedPath = (path: string): string => path.replace(/app\.archive(?!\.unpacked)/, COMPANION);

/** The resources folder of the packaged application that holds this module, or null in a development build. */
export const packagedResourcesPath = (modulePath: string): string | null =>
  /^(.*?)[\\/]app\.archive(?:\.unpacked)?(?:[\\/]|$)/s.exec(modulePath)?.[1] ?? null;
