import { computed, DestroyRef, DOCUMENT, inject, InjectionToken, signal } from '@angular/core';
import { Router } from '@angular/router';
import { FocusKeeper } from '../../ui/behaviour/focus-keeper.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { EngineService } from '../engine/engine-service.ts';
import { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import { ChatSessionService } from '../sessions/chat-session-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { conversations } from './conversations.ts';
import { definitions } from './definitions.ts';
import { documents } from './documents.ts';
import { historyPosition } from './history-position.ts';
import { NavigationService } from './navigation-service.ts';
import { panels } from './panels.ts';
import { screens } from './screens.ts';
import { UnsavedChangesService } from './unsaved-changes-service.ts';

/** How every screen moves the window to another one, and what the window's parts share. */
export type UiStateService = ReturnType<typeof uiState>;
export const UiStateService = new InjectionToken<UiStateService>('ui state', { factory: uiState });

function uiState() {
  const router = inject(Router);
  const engine = inject(EngineService);
  const settings = inject(SettingsService);
  const navigation = inject(NavigationService);
  const unsaved = inject(UnsavedChangesService);
  const toast = inject(ToastService);
  const workspace = inject(EditorWorkspaceService);
  const focus = inject(FocusKeeper);
  const chat = inject(ChatSessionService);
  const window = inject(DOCUMENT).defaultView!;

  const viewportWidth = signal(window.innerWidth);
  const resized = (): void => viewportWidth.set(window.innerWidth);
  window.addEventListener('resize', resized);
  inject(DestroyRef).onDestroy(() => window.removeEventListener('resize', resized));

  const toastError = (message: string): void => toast.error(message);
  const screen = screens(router, settings.setTasksView);
  const paneCount = (): number => workspace.state().islands.length;
  const panel = panels(settings, viewportWidth.asReadonly(), paneCount, (tab) =>
    tab === 'chat' ? chat.ask() : chat.giveUp(),
  );
  const definition = definitions({ router, unsaved, noteOfferCreated: engine.noteOfferCreated, toastError });
  const conversation = conversations({
    engine,
    rememberAgent: (agentId) => settings.setLastChat({ agentId }),
    allowLeave: () => unsaved.allowLeave(),
    expectFocus: () => focus.expect(),
    showChat: () => (focus.isAwaited() ? panel.openPanel : panel.showPanel)('chat'),
    toastError,
  });
  engine.useAgentChoice(conversation.activeAgentId);

  return {
    mainView: navigation.mainView,
    hasScreen: navigation.hasScreen,
    ...screen,
    ...historyPosition(window.navigation),
    ...panel,
    ...definition,
    ...conversation,
    ...documents({
      engine,
      navigation,
      clearDraft: definition.clearDraft,
      showSkill: (key) => definition.activeSkillKey.set(key),
      goHome: screen.goHome,
      showSidebar: panel.showSidebar,
      toastError,
    }),
    /** The conversation in the right panel, while it shows one. */
    activeThreadId: computed(() =>
      panel.rightPanelOpen() && panel.rightPanelTab() === 'chat' ? engine.chat.threadId() : null,
    ),
    recentPages: settings.recentPages,
    paletteOpen: signal(false),
    searchOpen: signal(false),
  };
}
