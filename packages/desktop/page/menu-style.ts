// The page's own colours where it has them; a page without a theme, such as the error page, gets the standard ones.
export const MENU_STYLE = `
:host {
  --menu-text: var(--popover-foreground, light-dark(#262521, #dfddd8));
  --menu-quiet: var(--muted-foreground, light-dark(#6a6861, #9c9a93));
  --menu-ground: var(--popover, light-dark(#fff, #2b2b2a));
  --menu-edge: var(--border, light-dark(#e4e3de, #363634));
  --menu-line: color-mix(in oklab, var(--menu-text) 9%, transparent);
  --menu-point: color-mix(in oklab, var(--menu-text) 8%, transparent);
  font: var(--type-ui, 13px/20px system-ui, sans-serif);
  color: var(--menu-text);
  cursor: default;
  user-select: none;
}
* { box-sizing: border-box; }
svg { flex: none; fill: none; stroke: currentColor; stroke-width: 1.7; stroke-linecap: round; stroke-linejoin: round; }
.opener {
  all: unset; position: fixed; z-index: 1; left: var(--edge, 8px); top: calc((var(--cvl-titlebar-height, 40px) - 28px) / 2);
  display: grid; place-items: center; width: 28px; height: 28px; border-radius: var(--radius-md, 7px); color: var(--menu-quiet);
}
.opener:is(:hover, [aria-expanded='true']) { color: var(--menu-text); background: var(--menu-point); }
.opener:focus-visible { outline: 2px solid color-mix(in oklab, var(--ring, #1b7c47) 65%, transparent); outline-offset: 1px; }
.layer { position: fixed; inset: 0; width: auto; height: auto; margin: 0; padding: 0; border: 0; background: none; color: inherit; overflow: hidden; }
.menu {
  position: absolute; min-width: 160px; max-height: calc(100% - 16px); padding: 4px; overflow: hidden auto; scrollbar-width: thin;
  background: var(--menu-ground); border: 1px solid var(--menu-edge); border-radius: var(--radius-lg, 10px);
  box-shadow: var(--shadow-float, 0 2px 4px rgb(0 0 0 / .05), 0 10px 28px -8px rgb(0 0 0 / .16));
  animation: open 160ms cubic-bezier(.2, .8, .2, 1);
}
.menu.items { min-width: 244px; }
@keyframes open { from { opacity: 0; translate: 0 -4px; } }
@media (prefers-reduced-motion: reduce) { .menu { animation: none; } }
.row { position: relative; display: flex; align-items: center; gap: 8px; height: 28px; padding: 0 8px; border-radius: var(--radius-sm, 5px); white-space: nowrap; }
.row.current { background: var(--menu-point); }
.row[aria-disabled='true'] { opacity: .5; }
.ticked .row { padding-left: 28px; }
.row .tick { position: absolute; left: 8px; stroke-width: 1.9; }
.row .more, .row .key { margin-left: auto; color: var(--menu-quiet); }
.row .more { stroke-width: 2.2; opacity: .72; }
.row .key { padding-left: 16px; font: var(--type-tiny, 11px/16px system-ui, sans-serif); letter-spacing: .04em; }
hr { height: 1px; margin: 4px 0; border: 0; background: var(--menu-line); }
[role='status'] { position: absolute; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); }
@media (forced-colors: active) {
  hr { border-top: 1px solid; }
  .row[aria-disabled='true'] { color: GrayText; opacity: 1; }
  .row.current { forced-color-adjust: none; color: HighlightText; background: Highlight; }
  .row.current > * { color: inherit; }
}
`;
