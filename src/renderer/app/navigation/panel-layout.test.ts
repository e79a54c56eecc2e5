import { expect, test } from 'vitest';
import { panelBudget, panelLayout } from './panel-layout.ts';

test.each([
  [1000, 1, [260, 420], [260, 420]],
  [700, 1, [260, 420], [258, 300]],
  [700, 1, [260, null], [260, 420]],
  [1000, 3, [260, 420], [260, 346]],
  [300, 1, [260, 420], [200, 300]],
  [2000, 1, [100, 100.6], [200, 300]],
])(
  'a window of %i with %i panes: %j get %j',
  (viewport, panes, [sidebarWidth, rightPanelWidth], [sidebar, rightPanel]) => {
    const layout = panelLayout({
      budget: panelBudget(viewport, panes),
      sidebarWidth: sidebarWidth!,
      sidebarVisible: true,
      rightPanelWidth: rightPanelWidth ?? 420,
      rightPanelVisible: rightPanelWidth !== null,
    });
    expect(layout).toEqual({ sidebar, rightPanel });
  },
);
