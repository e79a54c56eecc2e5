import { renderAsync } from 'docx-preview';

/** Pages on the ground of the view, as the application draws them. */
const LOOK = `
  .cvl-docx-wrapper { background: none; padding: 0; align-items: safe center; }
  .cvl-docx-wrapper > section.cvl-docx {
    margin-bottom: 16px;
    box-shadow: 0 0 0 1px var(--border), var(--shadow-sheet);
  }
`;

/** Draws a word processor's document as pages below each other. */
export async function renderDocument(bytes: ArrayBuffer, into: HTMLElement): Promise<void> {
  const [body, styles] = [document.createElement('div'), document.createElement('div')];
  await renderAsync(bytes, body, styles, {
    className: 'cvl-docx',
    inWrapper: true,
    breakPages: true,
    renderHeaders: true,
    renderFooters: true,
    renderAltChunks: false, // whole HTML pages inside the document, which could do anything
  });
  for (const link of body.querySelectorAll('a')) {
    if (!/^(https?:|#)/i.test(link.getAttribute('href') ?? '')) link.removeAttribute('href');
    else link.target = '_blank';
  }
  const look = document.createElement('style');
  look.textContent = LOOK;
  into.replaceChildren(styles, look, body);
}
