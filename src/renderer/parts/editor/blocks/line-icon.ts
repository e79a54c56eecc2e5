/** An icon for what the editor draws by itself. */
export function lineIcon(svg: string, size: 12 | 14 | 16): HTMLElement {
  const icon = document.createElement('span');
  icon.className = 'cvl-icon';
  icon.dataset['size'] = String(size);
  icon.ariaHidden = 'true';
  icon.innerHTML = svg;
  icon.firstElementChild!.removeAttribute('style'); // the stylesheet sets the stroke for each size
  return icon;
}
