/**
 * Creates DOM nodes in a single expression, HTML ones with their properties and children, SVG ones
 * from path data. The tag name passed to make decides both which properties type-check and which
 * element type comes back.
 */
type Properties<Name extends keyof HTMLElementTagNameMap> = Partial<HTMLElementTagNameMap[Name]>;

export function make<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Properties<Name> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const element = Object.assign(document.createElement(name), properties);
  element.append(...children);
  return element;
}

/** An icon of 24 units, drawn with lines. */
export function icon(path: string, size: number): SVGElement {
  // Elements made without this namespace would be unknown HTML elements and draw nothing.
  const space = 'http://www.w3.org/2000/svg';
  const svg = document.createElementNS(space, 'svg');
  const line = document.createElementNS(space, 'path');
  line.setAttribute('d', path);
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('width', String(size));
  svg.setAttribute('height', String(size));
  svg.append(line);
  return svg;
}
