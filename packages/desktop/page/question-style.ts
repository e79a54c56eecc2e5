/**
 * Styles the page of a question, whether it shows buttons or a list of paths. Colours are custom
 * properties picked by light-dark(), which needs the color-scheme on :root to follow the system.
 * The body is a column as high as the window, where .text or the listbox takes the room that the
 * other rows leave. Their min-height of 0 lets them shrink below their content and scroll instead
 * of pushing the buttons out, and drawChoice measures the hidden text by that. An empty alert is
 * taken out of the layout, so it costs no gap. With forced colours the selected option opts out of
 * the adjustment and takes the system's highlight pair.
 */
export const QUESTION_STYLE = `
:root {
  color-scheme: light dark;
  --ground: light-dark(#fff, #252524); --field: light-dark(#fff, #1e1e1e); --text: light-dark(#262521, #dfddd8);
  --quiet: light-dark(#6a6861, #9c9a93); --edge: light-dark(#d3d1ca, #4a4946); --acting: light-dark(#1b7c47, #3aa76d);
  --on-acting: light-dark(#fff, #09160f); --wrong: light-dark(#b23b31, #e5857b);
  --point: color-mix(in oklab, var(--text) 8%, transparent); --line: color-mix(in oklab, var(--text) 9%, transparent);
}
* { box-sizing: border-box; }
html, body { height: 100%; margin: 0; }
body { display: flex; flex-direction: column; gap: 12px; padding: 20px; font: 13px/20px Inter, system-ui, sans-serif; color: var(--text); background: var(--ground); user-select: none; cursor: default; }
h1 { margin: 0; font-size: 14px; font-weight: 600; }
p { margin: 0; color: var(--quiet); white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
.text { flex: 1; min-height: 0; overflow: auto; display: grid; gap: 4px; align-content: start; }
footer, .bar { display: flex; align-items: center; gap: 8px; }
footer { justify-content: flex-end; }
button, input { font: inherit; color: inherit; height: 28px; border-radius: 7px; }
button { flex: none; padding: 0 11px; border: 1px solid var(--edge); background: var(--field); font-weight: 500; }
button:hover { background: color-mix(in oklab, var(--text) 4%, var(--field)); }
button.usual { border-color: transparent; color: var(--on-acting); background: var(--acting); }
button.usual:hover { background: color-mix(in oklab, var(--acting) 88%, var(--text)); }
button:disabled { opacity: .5; }
input { flex: 1; min-width: 0; padding: 0 10px; border: 1px solid var(--edge); background: var(--field); user-select: text; }
:focus-visible { outline: 2px solid color-mix(in oklab, var(--acting) 65%, transparent); outline-offset: 1px; }
[role='listbox'] { flex: 1; min-height: 0; overflow: auto; padding: 4px; border: 1px solid var(--line); border-radius: 10px; }
[role='option'] { display: flex; align-items: center; gap: 8px; height: 28px; padding: 0 8px; border-radius: 5px; white-space: nowrap; }
[role='option'][aria-selected='true'] { background: var(--point); }
[role='listbox'] > p { padding: 4px 8px; }
svg { flex: none; fill: none; stroke: var(--quiet); stroke-width: 1.9; stroke-linecap: round; stroke-linejoin: round; }
[role='alert'] { color: var(--wrong); }
[role='alert']:empty { display: none; }
@media (forced-colors: active) {
  button { border-color: ButtonBorder; }
  [role='option'][aria-selected='true'] { forced-color-adjust: none; color: HighlightText; background: Highlight; }
}
`;
