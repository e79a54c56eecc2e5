import { type Extension, type Range, StateEffect } from '@codemirror/state';
import { Decoration, type DecorationSet, type EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { visibleLines } from '../blocks/block-lines.ts';
import { frontmatterEnd } from '../core/frontmatter.ts';
import type { PluginEditorExtensions } from '../options.ts';
import { type CompiledRule, compileRules } from './decoration-rules.ts';

const LONGEST_LINE = 10_000;
const MOST_MARKS = 2000;
const BUDGET_MS = 120;
const STRIKES = 3;

const rulesReady = StateEffect.define();

/** Colours text by the rules of plugins. Whoever takes too long, time after time, is left out. */
export function pluginDecorations(extensions: PluginEditorExtensions): Extension {
  if (!extensions.decorations.length) return [];
  return ViewPlugin.define((view) => new PluginDecorations(view, extensions), {
    decorations: (plugin) => plugin.decorations,
  });
}

class PluginDecorations {
  decorations: DecorationSet = Decoration.none;
  #rules: readonly CompiledRule[] = [];
  #destroyed = false;
  readonly #strikes = new Map<string, number>();
  readonly #onOverBudget: PluginEditorExtensions['onOverBudget'];

  constructor(view: EditorView, extensions: PluginEditorExtensions) {
    this.#onOverBudget = extensions.onOverBudget;
    compileRules(extensions).then(
      (rules) => {
        this.#rules = rules;
        if (rules.length && !this.#destroyed) view.dispatch({ effects: rulesReady.of(null) });
      },
      (error: unknown) => console.warn('The decorations of plugins could not be read', error),
    );
  }

  update({ view, docChanged, viewportChanged, transactions }: ViewUpdate): void {
    if (!this.#rules.length) return;
    const ready = transactions.some(({ effects }) => effects.some((effect) => effect.is(rulesReady)));
    if (docChanged || viewportChanged || ready) this.decorations = this.#build(view);
  }

  destroy(): void {
    this.#destroyed = true;
  }

  #build(view: EditorView): DecorationSet {
    const { doc } = view.state;
    const lines = [...visibleLines(view, { from: frontmatterEnd(doc), to: doc.length })];
    const marks: Range<Decoration>[] = [];
    const spent = new Map<string, number>();
    for (const rule of this.#rules) {
      const { pluginId } = rule;
      const before = spent.get(pluginId) ?? 0;
      if (before > BUDGET_MS || this.#isStopped(pluginId)) continue;
      const start = performance.now();
      mark(rule, lines, marks, start + BUDGET_MS - before);
      spent.set(pluginId, before + performance.now() - start);
      if (marks.length >= MOST_MARKS) break;
    }
    for (const [pluginId, time] of spent) this.#judge(pluginId, time);
    return Decoration.set(marks, true);
  }

  #isStopped(pluginId: string): boolean {
    return (this.#strikes.get(pluginId) ?? 0) >= STRIKES;
  }

  #judge(pluginId: string, time: number): void {
    this.#strikes.set(pluginId, time > BUDGET_MS ? (this.#strikes.get(pluginId) ?? 0) + 1 : 0);
    if (this.#isStopped(pluginId)) queueMicrotask(() => this.#onOverBudget?.(pluginId));
  }
}

function mark(
  { classes, matches }: CompiledRule,
  lines: readonly { from: number; text: string }[],
  marks: Range<Decoration>[],
  deadline: number,
): void {
  const decoration = Decoration.mark({ class: classes });
  for (const { from, text } of lines) {
    if (!text || (matches && text.length > LONGEST_LINE)) continue;
    for (const [start, end] of matches?.(text) ?? [[0, text.length] as const]) {
      if (marks.length >= MOST_MARKS) return;
      marks.push(decoration.range(from + start, from + end));
    }
    if (performance.now() > deadline) return;
  }
}
