import createSanitizer, { type DOMPurify } from 'dompurify';

const ALLOWED_TAGS =
  'p br hr em strong del mark blockquote h1 h2 h3 h4 h5 h6 ul ol li input code pre span a table thead tbody tr th td';
const RULES = {
  ALLOWED_TAGS: ALLOWED_TAGS.split(' '),
  ALLOWED_ATTR: ['href', 'title', 'class', 'type', 'checked', 'disabled', 'align', 'data-page'],
  FORBID_TAGS: ['img', 'script', 'style', 'iframe', 'object', 'embed', 'form'],
  ALLOW_DATA_ATTR: false,
};

const hrefOf = (link: Element): string => (link.getAttribute('href') ?? '').trim();
const isTeamLink = (href: string): boolean => href.trim().startsWith('team:');

/** Whether a link stays in the workspace or on its page. */
export const isInternalLink = (href: string): boolean =>
  isTeamLink(href) || href.trim().startsWith('#') || !/^[a-z][a-z0-9+.-]*:/i.test(href.trim());

let sanitizer: DOMPurify | undefined;

/** Leaves nothing in the markup that could run, load or pose as part of the application. */
export function sanitizeProse(html: string): string {
  sanitizer ??= proseSanitizer();
  return sanitizer.sanitize(html, RULES);
}

/** What stands behind the box of a task, without the tasks below it. */
function taskOf(box: Element): string {
  let text = '';
  for (let node = box.nextSibling; node && !/^[OU]L$/.test(node.nodeName); node = node.nextSibling)
    text += node.textContent;
  return text.trim();
}

function proseSanitizer(): DOMPurify {
  const created = createSanitizer(window);
  created.addHook('uponSanitizeAttribute', (element, attribute) => {
    if (element.nodeName === 'A' && attribute.attrName === 'href' && isTeamLink(attribute.attrValue)) {
      attribute.forceKeepAttr = true;
    }
  });
  created.addHook('afterSanitizeAttributes', (element) => {
    if (element.nodeName === 'INPUT') element.setAttribute('aria-label', taskOf(element) || 'Task');
    if (element.nodeName !== 'A' || element.hasAttribute('data-page') || isInternalLink(hrefOf(element))) return;
    element.setAttribute('target', '_blank');
    element.setAttribute('rel', 'noopener noreferrer');
  });
  return created;
}
