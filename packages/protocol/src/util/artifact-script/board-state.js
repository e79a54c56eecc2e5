// What a board keeps: typing that is not sent yet, and a state of its own under a version number.
import { callBridge, hasBridge } from './bridge.js';

const drafts = new Map();

export const typed = Object.freeze({
  get: (key) => drafts.get(String(key)) ?? '',
  /** An emptied field is a draft too, so that a redraw does not fill it from the page again. */
  has: (key) => drafts.has(String(key)),
  set: (key, text) => void drafts.set(String(key), String(text)),
  sent: (key) => typed.get(key),
  /** What was typed while the text was on its way stays. */
  done(key, sentText) {
    if (drafts.get(String(key)) === sentText) drafts.delete(String(key));
  },
  all: () => Object.fromEntries([...drafts].filter(([, text]) => text !== '')),
  restore(saved) {
    for (const [key, text] of Object.entries(saved ?? {})) {
      if (typeof text === 'string' && !drafts.has(key)) drafts.set(key, text);
    }
  },
});

/** State that could not be read is never written over. */
let maySave = false;

export async function saved(version, read) {
  const stored = hasBridge() ? await callBridge((bridge) => bridge.state.get()) : { value: '' };
  maySave = !stored.refused;
  if (stored.refused) return read(undefined, 'unreadable');
  const value = parsed(stored.value);
  const isOurs = typeof value === 'object' && value !== null && !Array.isArray(value) && value.version === version;
  return isOurs ? read(value, 'saved') : read(undefined, 'none');
}

function parsed(value) {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}

export async function save(version, value) {
  if (!maySave) return false;
  const record = Object.assign({ version }, value, { version });
  const written = await callBridge((bridge) => bridge.state.set(JSON.stringify(record)));
  return !written.refused;
}
