import type { GraphDot, GraphModel } from './graph-model.ts';

/** The graph in the colours of the theme. */
export interface GraphColours {
  dots: readonly string[];
  links: string;
  text: string;
  font: string;
}

export function graphColours({ dots }: GraphModel): GraphColours {
  const style = getComputedStyle(document.documentElement);
  const value = (name: string, otherwise: string): string => style.getPropertyValue(name).trim() || otherwise;
  const page = value('--primary', '#1b7c47');
  const file = value('--muted-foreground', '#888');
  const tints = new Map<string, string>();
  const colourOf = ({ tint, fileType }: GraphDot): string => {
    if (!tint) return fileType ? file : page;
    const variable = /^var\((--[\w-]+)\)$/.exec(tint)?.[1];
    if (!tints.has(tint)) tints.set(tint, variable ? value(variable, file) : tint);
    return tints.get(tint)!;
  };
  return {
    dots: dots.map(colourOf),
    links: value('--border', '#e2e2e4'),
    text: value('--foreground', '#222'),
    font: value('--cvl-font-text', 'sans-serif'),
  };
}
