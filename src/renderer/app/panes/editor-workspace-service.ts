import { effect, inject, InjectionToken, untracked } from '@angular/core';
import { EngineService } from '../engine/engine-service.ts';
import { EditorSessionService } from '../sessions/editor-session-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { editorWorkspace } from './editor-workspace.ts';

/** The panes and tabs of the window's editing area. */
export type EditorWorkspaceService = ReturnType<typeof editorWorkspace>;
export const EditorWorkspaceService = new InjectionToken<EditorWorkspaceService>('editor workspace', {
  factory: () => {
    const engine = inject(EngineService);
    const settings = inject(SettingsService);
    const workspace = editorWorkspace(engine, settings, inject(EditorSessionService));
    effect(() => {
      const tree = engine.tree();
      if (settings.loaded() && engine.ready() && !engine.missingFolder()) untracked(() => workspace.checkTabs(tree));
    });
    return workspace;
  },
});
