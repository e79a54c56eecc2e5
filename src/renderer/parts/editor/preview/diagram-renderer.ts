import type { MermaidConfig } from 'mermaid';
import type { Teardown } from '../options.ts';

type Mermaid = typeof import('mermaid').default;

let loading: Promise<Mermaid> | null = null;
let drawn = 0;

/** Loaded once for the window, with the first diagram. */
export const loadRenderer = (): Promise<Mermaid> =>
  (loading ??= import('mermaid').then(({ default: mermaid }) => mermaid));

/** Draws a diagram, and again when the colours of the window change. `done` hears of every drawing. */
export function renderDiagram(mermaid: Mermaid, container: HTMLElement, source: string, done: () => void): Teardown {
  let ended = false;
  const draw = async (): Promise<void> => {
    mermaid.initialize(configuration(container));
    try {
      const { svg } = await mermaid.render(`cvl-diagram-${++drawn}`, source);
      if (!ended) container.innerHTML = svg;
    } catch (error) {
      if (!ended) container.replaceChildren(errorText(error));
    }
    if (!ended) done();
  };
  const repaint = new MutationObserver(() => void draw());
  repaint.observe(document.documentElement, { attributeFilter: ['data-theme', 'style'] });
  void draw();
  return () => {
    ended = true;
    repaint.disconnect();
  };
}

function errorText(error: unknown): HTMLElement {
  const text = document.createElement('pre');
  text.className = 'cvl-mermaid-error';
  text.textContent = error instanceof Error ? error.message : String(error);
  return text;
}

function configuration(element: HTMLElement): MermaidConfig {
  const color = colorsOf(element);
  const surface = color('--cvl-code-bg');
  const line = color('--cvl-muted');
  return {
    startOnLoad: false,
    // No links and no markup in labels: a page may come from anywhere.
    securityLevel: 'strict',
    suppressErrorRendering: true,
    theme: 'base',
    fontFamily: getComputedStyle(element).fontFamily,
    themeVariables: {
      darkMode: document.documentElement.dataset['theme'] === 'dark',
      background: color('--cvl-bg'),
      textColor: color('--cvl-fg'),
      primaryTextColor: color('--cvl-fg'),
      lineColor: line,
      primaryColor: surface,
      secondaryColor: color('--cvl-hover'),
      tertiaryColor: color('--cvl-bg'),
      primaryBorderColor: line,
      noteBkgColor: surface,
      noteTextColor: color('--cvl-fg'),
      fontSize: '14px',
    },
  };
}

/** The renderer computes with colours, so it needs them as plain figures, over the page's ground. */
function colorsOf(element: HTMLElement): (variable: string) => string {
  const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true });
  const styles = getComputedStyle(element);
  const probe = document.createElement('i');
  element.append(probe);
  const resolve = (variable: string): string => {
    probe.style.color = `var(${variable})`;
    return getComputedStyle(probe).color;
  };
  return (variable) => {
    if (!context) return styles.color;
    for (const layer of ['--cvl-bg', variable]) {
      context.fillStyle = resolve(layer);
      context.fillRect(0, 0, 1, 1);
    }
    const [red, green, blue] = context.getImageData(0, 0, 1, 1).data;
    return `rgb(${red}, ${green}, ${blue})`;
  };
}
