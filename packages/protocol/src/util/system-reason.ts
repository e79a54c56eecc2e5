// What failures of the operating system and of connections mean, for people and agents. Their own words are codes, and
// name places on this computer.
import { isObject, textField } from './objects.ts';

const REASONS: readonly [codes: RegExp, reason: string][] = [
  [/^ECONNREFUSED$/, 'nothing answers there'],
  [/^(?:ENOTFOUND|EAI_AGAIN)$/, 'there is no such address, or no connection'],
  [/^(?:ETIMEDOUT|UND_ERR_\w+_TIMEOUT)$/, 'there was no answer in time'],
  [/^(?:ECONNRESET|ECONNABORTED|EPIPE|UND_ERR_\w+)$/, 'the connection broke off'],
  [/^(?:ENETUNREACH|EHOSTUNREACH|ENETDOWN|EADDRNOTAVAIL)$/, 'there is no connection to it'],
  [/CERT|SELF_SIGNED|^ERR_TLS|^ERR_SSL|^EPROTO$/, 'its certificate cannot be trusted'],
  [/^ENOENT$/, 'there is no such file or folder'],
  [/^EISDIR$/, 'it is a folder'],
  [/^ENOTDIR$/, 'a file stands where a folder is needed'],
  [/^(?:EEXIST|ENOTEMPTY)$/, 'something stands there already'],
  [/^(?:EACCES|EPERM)$/, 'this computer does not allow it'],
  [/^EROFS$/, 'the folder is read-only'],
  [/^(?:ENOSPC|EDQUOT)$/, 'the disk is full'],
  [/^ENAMETOOLONG$/, 'the name is too long'],
  [/^(?:EBUSY|ETXTBSY)$/, 'another program is using it'],
  [/^(?:EMFILE|ENFILE)$/, 'too many files are open'],
  [/^E[A-Z\d]+$/, 'this computer cannot do that there'],
];
/** Libraries wrap the failure of a connection in words that say nothing. */
const SAYS_NOTHING = /^(?:fetch failed|terminated|Cannot connect to API\b.*)$/s;
/** Codes whose messages are no sentences, though they do not name the code. */
const IN_CODE = /^UND_ERR_|CERT|SELF_SIGNED|^ERR_TLS|^ERR_SSL/;

/** The reason in words, which begins small and has no full stop; nothing for a failure that speaks for itself. */
export function systemReason(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined;
  if (error.name === 'TimeoutError') return 'there was no answer in time';
  if (SAYS_NOTHING.test(error.message)) return systemReason(error.cause) ?? 'the connection broke off';
  const code = textField(error, 'code') ?? '';
  const isRaw = code !== '' && ('syscall' in error || error.message.includes(code) || !error.message);
  return isRaw || IN_CODE.test(code) ? REASONS.find(([codes]) => codes.test(code))?.[1] : undefined;
}

/** The same as a sentence, or the failure's own words. */
export function reasonInWords(error: unknown): string {
  const reason = systemReason(error);
  if (reason) return `${reason.charAt(0).toUpperCase()}${reason.slice(1)}.`;
  return (isObject(error) && textField(error, 'message')) || String(error);
}
