import { signal } from '@angular/core';
import { expect, test } from 'vitest';
import { panels } from './panels.ts';

test('beside a panel the screen keeps its room, and in a small window the sidebar gives way', () => {
  const viewport = signal(1280);
  const widths = { sidebarWidth: () => 256, rightPanelWidth: () => 420, setPanelWidths: () => {} };
  const ui = panels(
    widths,
    viewport,
    () => 1,
    () => {},
  );
  const shown = () => [ui.sidebarShown() && ui.sidebarWidth(), ui.rightPanelOpen() && ui.rightPanelWidth()];
  ui.openPanel('chat');
  expect(shown()).toEqual([256, 420]);
  viewport.set(900);
  expect(shown()).toEqual([218, 300]);
  viewport.set(760);
  expect(shown()).toEqual([false, 378]);
  ui.toggleSidebar();
  expect(shown()).toEqual([256, false]);
  ui.toggleRightPanel();
  viewport.set(1280);
  expect(shown()).toEqual([256, 420]);
  ui.toggleSidebar();
  expect(shown()).toEqual([false, 420]);
});
