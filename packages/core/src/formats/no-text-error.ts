/*
 * Refuses a file without text, under a code that callers can recognise.
 */
import { classifyFile, NO_TEXT, RpcError } from '@corvelane/protocol';

export class NoTextError extends RpcError {
  constructor(name: string, kind: string = classifyFile(name)) {
    super(`${name} is a ${kind} file; it holds no text to read.`, NO_TEXT);
  }
}
