import type { Bridge } from '../bridge.ts';
import type { NavigationService } from '../navigation/navigation-service.ts';
import type { UiStateService } from '../navigation/ui-state-service.ts';
import type { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import type { EditorMode, EditorSessionService } from '../sessions/editor-session-service.ts';

export function editorActions(
  session: EditorSessionService,
  panes: EditorWorkspaceService,
  navigation: NavigationService,
  ui: Pick<UiStateService, 'openToRight'>,
  bridge: Pick<Bridge, 'nativeEdit'>,
) {
  /** Takes back, or does again, what was typed where the focus is. */
  const step = (direction: 'undo' | 'redo') => async (): Promise<void> => {
    const pane = session.activeIslandId();
    if (pane !== null && session.hasFocus(pane)) return session.run(pane, direction);
    const editor = document.activeElement?.closest<HTMLElement>('.cm-editor');
    if (!editor) return bridge.nativeEdit(direction);
    const { stepIn } = await import('./step-in-code-editor.ts');
    stepIn(editor, direction);
  };
  const setMode = (mode: EditorMode) => (): void => {
    const pane = session.activeIslandId();
    if (pane !== null) session.setMode(pane, mode);
  };
  return {
    closeTab: () => {
      const { activeIslandId, activePath } = panes;
      const [pane, path] = [activeIslandId(), activePath()];
      return pane !== null && path !== null && navigation.closeEditorTab(pane, path);
    },
    splitRight: () => {
      const path = panes.activePath();
      return path !== null && ui.openToRight(path);
    },
    undo: step('undo'),
    redo: step('redo'),
    writeMode: setMode('write'),
    sourceMode: setMode('source'),
    readMode: setMode('read'),
  };
}
