// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;

/** Without the characters that XML cannot hold: with one of them, no office program opens the document. */
export const xmlText = (text: string): string => text.toWellFormed().replace(FORBIDDEN, '');
