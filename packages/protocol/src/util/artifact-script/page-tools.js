// What a step may do with the workspace's pages.
import { callBridge, callInPace, hasBridge, roomForReads } from './bridge.js';
import { cutName, fileName } from './file-names.js';

/**
 * The outcome tells how far the change came: the page was not read, the edit gave null or
 * undefined, nothing differed, the write was refused, or it was written. An error thrown by the
 * edit is not an outcome but rejects the promise.
 */
export async function change(path, edit) {
  const read = await callBridge((bridge) => bridge.readPage(path));
  if (read.refused) return { status: 'unread' };
  const { markdown } = read.value;
  const edited = await edit(markdown, read.value);
  if (edited === null || edited === undefined) return { status: 'refused', markdown };
  // Endings are restored before the comparison, so an edit that only turned "\r\n" into "\n"
  // counts as unchanged and writes nothing.
  const next = withEndingsOf(markdown, String(edited));
  if (next === markdown) return { status: 'unchanged', markdown };
  const written = await callBridge((bridge) => bridge.write(path, next));
  if (written.refused) return { status: 'failed', sentence: written.sentence, markdown };
  return { status: 'written', markdown: next };
}

/**
 * Applies only if no line feed of the old page lacks its carriage return. A page with mixed
 * endings gets the edited text as it is.
 */
const withEndingsOf = (old, text) =>
  old.includes('\n') && !/(?:^|[^\r])\n/.test(old) ? text.replace(/\r?\n/g, '\r\n') : text;

export async function create(folder, name, markdown, { whenTaken } = {}) {
  const stem = fileName(name);
  if (!stem) return { status: 'refused' };
  const prefix = folder ? `${String(folder).replace(/\/+$/, '')}/` : '';
  const listed = await callBridge((bridge) => bridge.listPages(folder));
  if (listed.refused) return { status: 'unread' };
  // Tries "Plan", "Plan 2", "Plan 3" and so on. The stem is cut again for each suffix so that the
  // whole name keeps within the limit.
  for (let number = 1; ; number++) {
    const suffix = number === 1 ? '' : ` ${number}`;
    const path = `${prefix}${cutName(stem, suffix)}${suffix}.md`;
    // The page itself is asked for only when the listing lacks it, which spares calls. Null must
    // end the search, since writing could replace a page.
    const taken = isListed(listed.value, path) || (await isPage(path));
    if (taken === null) return { status: 'unread' };
    if (!taken) {
      const written = await callBridge((bridge) => bridge.write(path, String(markdown)));
      return written.refused ? { status: 'failed', sentence: written.sentence } : { status: 'written', path };
    }
    if (whenTaken === 'refuse') return { status: 'taken' };
  }
}

const isListed = (paths, path) => paths.some((listed) => listed.toLowerCase() === path.toLowerCase());

/** The listing of a large folder is cut short, so a name that it lacks may still be a page. Null: nobody knows. */
async function isPage(path) {
  const read = await callBridge((bridge) => bridge.readPage(path));
  if (!read.refused) return true;
  // A refused read does not tell a missing page from an unreadable one, but a listing of the path
  // itself does.
  const listed = await callBridge((bridge) => bridge.listPages(path));
  return listed.refused ? null : isListed(listed.value, path);
}

export async function read(path) {
  const { refused, value } = await callInPace((bridge) => bridge.readPage(path));
  return refused ? { status: 'unread' } : { status: 'read', markdown: value.markdown, page: value };
}

export async function list(folder) {
  const { refused, value } = await callInPace((bridge) => bridge.listPages(folder));
  // A listing as long as the limit may have been cut, so full warns that pages may be missing from
  // it.
  return refused ? { status: 'unread' } : { status: 'listed', paths: value, full: value.length >= PACE.listPages };
}

let newestRun = 0;

/** Reads the first pages at once and the rest minute by minute, in later steps. A newer run ends the older one. */
export async function readAll(inNewStep, paths, store, progress) {
  if (!hasBridge()) return;
  const run = ++newestRun;
  const readFrom = async (start, most) => {
    // Checked as each group begins. A group already under way still stores its pages.
    if (run !== newestRun) return;
    // With no room the group is empty, and the timer tries again from the same start.
    const group = paths.slice(start, start + Math.min(most, roomForReads()));
    const pages = await Promise.all(group.map((path) => callBridge((bridge) => bridge.readPage(path))));
    pages.forEach(({ refused, value }, index) => store(group[index], refused ? null : value));
    const done = start + group.length;
    if (progress && (group.length || !paths.length)) progress({ read: done, total: paths.length });
    const readOn = () => readFrom(done, PACE.laterReads);
    // The rest waits for a new step, so the present one can end and others get their turn.
    if (done < paths.length) setTimeout(() => inNewStep(readOn), PACE.windowMs);
  };
  await readFrom(0, PACE.firstReads);
}
