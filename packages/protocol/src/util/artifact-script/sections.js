// The sections of a page: which headings a line stands under, and where new lines belong.
import { frontmatterEnd } from './frontmatter.js';
import { insertLines, splitLines } from './page-lines.js';

/**
 * "## Done ##" gives level 2 and the key "2 done". The level is in the key, so "### Done" is
 * another heading, and "#a" is none for want of a space.
 */
function headingOf(text) {
  const heading = /^(#{1,6})([ \t].*)$/s.exec(text);
  if (!heading) return null;
  // A closing run needs a blank before it, so "# C#" keeps its last sign.
  const title = heading[2].replace(/[ \t]#+[ \t]*$/, '').replace(/^[ \t]+|[ \t]+$/g, '');
  return { level: heading[1].length, key: `${heading[1].length} ${title.toLowerCase()}` };
}

/** Letter case and closing "#" runs do not tell sections apart. */
const sectionKey = (section) =>
  section
    .split('\n')
    .map((heading) => headingOf(heading)?.key)
    .join('\n');

export function lines(markdown) {
  const entries = splitLines(markdown);
  const end = frontmatterEnd(entries);
  const body = end === null ? 0 : Math.min(end + 1, entries.length);
  let fence = '';
  let chain = [];
  let section = null;
  const read = ({ text, ending }, index) => {
    if (index < body) return { text, ending, fenced: false, section: null };
    if (fence) {
      const run = text.trim();
      // Only a run of the same character, at least as long as the opening one, closes the fence.
      // The closing line itself still counts as fenced.
      if (run.length >= fence.length && run === fence[0].repeat(run.length)) fence = '';
      return { text, ending, fenced: true, section };
    }
    // A run of backticks with another one behind it is code within a line.
    fence = /^\s*(`{3,}(?=[^`]*$)|~{3,})/.exec(text)?.[1] ?? '';
    const heading = headingOf(text);
    if (heading) {
      // A new heading ends those of its own level and deeper: "# End" after "# Plan" and "## Done"
      // stands alone.
      chain = [...chain.filter(({ level }) => level < heading.level), { level: heading.level, text }];
      section = chain.map((above) => above.text).join('\n');
    }
    return { text, ending, fenced: fence !== '', section };
  };
  return { body, lines: entries.map(read) };
}

const isBlank = (text) => text.trim() === '';
/**
 * An indented line counts too, since it may continue a list item.
 */
const LIST_LINE = /^(?:[ \t]|[-*+][ \t]|\d+[.)][ \t])/;

export function addUnder(markdown, heading, texts) {
  const wanted = headingOf(String(heading));
  if (!wanted) throw new Error(`${heading} is not a heading.`);
  const page = lines(markdown);
  const entries = page.lines;
  const headingAt = (index) => (index < page.body || entries[index].fenced ? null : headingOf(entries[index].text));
  const at = entries.findIndex((_, index) => headingAt(index)?.key === wanted.key);
  if (at < 0) return null;
  // Comes after the search, so a missing heading gives null even when there is nothing to add.
  if (!texts.length) return String(markdown);
  // The section ends at the next heading of the same or a higher level. Where there is no heading
  // the level is undefined, and the comparison is false.
  const next = entries.findIndex((_, index) => index > at && headingAt(index)?.level <= wanted.level);
  const end = next < 0 ? entries.length : next;
  // Blank lines before the next heading stay behind the new lines and go on separating them from
  // it.
  const last = entries.findLastIndex(({ text }, index) => index < end && !isBlank(text));
  if (last > at) {
    const gap = LIST_LINE.test(entries[last].text) ? [] : [''];
    return insertLines(markdown, last + 1, [...gap, ...texts]);
  }
  // The empty line behind a final break also counts as the end, so no blank line is added there.
  const isEnd = (index) => index >= entries.length || (index === entries.length - 1 && entries[index].text === '');
  const isGap = (index) => !isEnd(index) && isBlank(entries[index].text);
  if (!isGap(at + 1)) return insertLines(markdown, at + 1, ['', ...texts, ...(isEnd(at + 1) ? [] : [''])]);
  // The blank line under the heading is used as the gap. Another follows only if text comes
  // directly after.
  return insertLines(markdown, at + 2, isGap(at + 2) || isEnd(at + 2) ? texts : [...texts, '']);
}

/** Finds a line again that the board showed, after the page changed under it: the nearest that passes the test. */
export function findLine(markdown, section, test, near) {
  const page = lines(markdown);
  const wanted = section == null ? null : sectionKey(String(section));
  let found = null;
  page.lines.forEach((entry, index) => {
    if (index < page.body || entry.fenced) return;
    if ((entry.section === null ? null : sectionKey(entry.section)) !== wanted || !test(entry, index)) return;
    // The comparison is strict, so of two lines equally far away the earlier one stays.
    if (found === null || Math.abs(index - near) < Math.abs(found - near)) found = index;
  });
  return found;
}
