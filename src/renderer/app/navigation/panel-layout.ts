export const LEAST_SIDEBAR = 200;
export const LEAST_RIGHT_PANEL = 300;
const LEAST_PANE = 120;
const PANE_GAP = 6;
const WINDOW_FRAME = 22;
/** A screen narrower than this can be looked at, but not worked in. */
const LEAST_SCREEN = 360;

/** The room that the editor panes leave to the panels at their sides. */
export function panelBudget(viewportWidth: number, panes: number): number {
  const count = Math.max(1, panes);
  return Math.max(0, viewportWidth - WINDOW_FRAME - (count * LEAST_PANE + (count - 1) * PANE_GAP));
}

/** The same for a whole screen, which takes what the panels can spare. */
export const panelRoom = (viewportWidth: number, panes: number): number =>
  Math.min(panelBudget(viewportWidth, panes), Math.max(0, viewportWidth - WINDOW_FRAME - LEAST_SCREEN));

interface PanelWish {
  budget: number;
  sidebarWidth: number;
  sidebarVisible: boolean;
  rightPanelWidth: number;
  rightPanelVisible: boolean;
}

/** Where the wished widths do not fit, the right panel gives way first. Neither gets narrower than its least width. */
export function panelLayout(wish: PanelWish): { sidebar: number; rightPanel: number } {
  const sidebar = Math.max(LEAST_SIDEBAR, Math.round(wish.sidebarWidth));
  const rightPanel = Math.max(LEAST_RIGHT_PANEL, Math.round(wish.rightPanelWidth));
  const excess = (wish.sidebarVisible ? sidebar : 0) + (wish.rightPanelVisible ? rightPanel : 0) - wish.budget;
  const given = (excessLeft: number, visible: boolean, room: number) =>
    visible ? Math.min(room, Math.max(0, excessLeft)) : 0;
  const byRightPanel = given(excess, wish.rightPanelVisible, rightPanel - LEAST_RIGHT_PANEL);
  const bySidebar = given(excess - byRightPanel, wish.sidebarVisible, sidebar - LEAST_SIDEBAR);
  return { sidebar: sidebar - bySidebar, rightPanel: rightPanel - byRightPanel };
}
