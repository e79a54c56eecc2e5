import { encodeAssetPath } from '@corvelane/protocol';

/** The Markdown for a file that lies at a path: a picture shows, anything else is a link. */
export function fileLink({ name, type }: Pick<File, 'name' | 'type'>, path: string): string {
  const text = name.replace(/(?!^)\.[^.]*$/, '').replace(/[\\[\]]/g, '\\$&');
  const address = encodeAssetPath(path);
  return `${type.startsWith('image/') ? '!' : ''}[${text}](${isBalanced(address) ? address : withoutBrackets(address)})`;
}

/** A bracket without its other half would end the link, or not let it end. */
function isBalanced(address: string): boolean {
  let open = 0;
  for (const [bracket] of address.matchAll(/[()]/g)) {
    open += bracket === '(' ? 1 : -1;
    if (open < 0) return false;
  }
  return open === 0;
}

const withoutBrackets = (address: string): string => address.replaceAll('(', '%28').replaceAll(')', '%29');
