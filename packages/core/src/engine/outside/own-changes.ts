import { createHash } from 'node:crypto';
import { EXTERNAL_ACTOR, type Actor } from '@corvelane/protocol';
import type { EngineState } from '../state.ts';

const textHash = (text: string): string => createHash('sha1').update(text).digest('hex');

/** Notes a text that the engine is about to write, so that the watcher's report of it is not read as somebody's edit. */
export function markOwnWrite(engine: EngineState, path: string, text: string, actor?: Actor): void {
  const hash = textHash(text);
  engine.own.texts.set(path, hash);
  if (actor) engine.own.lastWriters.set(path, { actor, hash });
}

/** Whether the file's text is the engine's own last write; known by the text, never by the time. */
export function takeOwnWrite(engine: EngineState, path: string, text: string): boolean {
  const marked = engine.own.texts.get(path);
  if (marked === undefined || marked !== textHash(text)) return false;
  engine.own.texts.delete(path);
  return true;
}

export function takeMark(marks: Set<string>, path: string): boolean {
  return marks.delete(path);
}

/** Who wrote this text of a file: the last writer through the engine, unless the file has moved on since. */
export function writerOf(engine: EngineState, path: string, text: string): Actor {
  const last = engine.own.lastWriters.get(path);
  return last && last.hash === textHash(text) ? last.actor : EXTERNAL_ACTOR;
}
