import { ApplicationRef, computed, DOCUMENT, inject, Injector, type Signal } from '@angular/core';
import { pageBasename } from '@corvelane/protocol';
import { BRIDGE } from '../../../app/bridge.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { SettingsService } from '../../../app/settings/settings-service.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';
import { mountCanvasEmbed } from '../../canvas/mount-canvas-embed.ts';
import { PluginService } from '../../plugins/plugin-service.ts';
import { EditorPluginHost } from '../../plugins/typing/editor-plugin-host.ts';
import { editorControls } from '../controls/editor-controls.ts';
import type { EditorOptions, EditorPreferences, PluginEditorExtensions } from '../options.ts';
import { pageLinks } from './page-links.ts';

/** What connects a page's editor with the workspace: its files, links and folds. */
export function injectPageOptions(path: () => string, open: (path: string, heading?: string) => void) {
  const engine = inject(EngineService);
  const settings = inject(SettingsService);
  const toast = inject(ToastService);
  const bridge = inject(BRIDGE);
  const window = inject(DOCUMENT).defaultView!;
  const application = inject(ApplicationRef);
  const injector = inject(Injector);
  const openOutside = (url: string): void => void window.open(url, '_blank', 'noopener');
  const links = pageLinks({ engine, path, open, openOutside });

  return {
    ...editorControls(application, injector),
    mountCanvas: (element, target) =>
      mountCanvasEmbed(application, injector, element, engine.resolveLink(target, path()) ?? target),
    documentList: engine.documentList,
    linkTargetFor: (document, name) => engine.linkTargetFor(document, name, path()),
    resolveImage: (source) => engine.assetUrl(path(), source),
    resolveEmbed: links.embeddedPage,
    resolveLinkMeta: (url) => bridge.fetchLinkMeta(url),
    onWikiLinkClick: links.openWikiLink,
    onLinkClick: links.openLink,
    onFileDrop: (file) => engine.attachFile(path(), file),
    onFileDropError: ({ name }) => toast.error(`"${name}" could not be added.`),
    onCopyHeadingLink: (heading) => void window.navigator.clipboard.writeText(`[[${pageBasename(path())}#${heading}]]`),
    onFoldsChange: (lines) => settings.setEditorFolds(path(), lines),
  } satisfies Partial<EditorOptions>;
}

export function injectPreferences(): Signal<EditorPreferences> {
  const settings = inject(SettingsService);
  return computed(() => ({
    lineNumbers: settings.editorLineNumbers(),
    foldHeadings: settings.editorFoldHeadings(),
    foldLists: settings.editorFoldLists(),
    autoPairBrackets: settings.editorAutoPairBrackets(),
    spellcheck: settings.editorSpellcheck(),
  }));
}

export function injectPluginExtensions(
  path: () => string,
  frontmatter: () => PluginEditorExtensions['frontmatter'],
): Signal<PluginEditorExtensions> {
  const { editorSnippets, editorDecorations, editorSuggestPlugins, noteEditorStopped } = inject(PluginService);
  const host = inject(EditorPluginHost);
  return computed(() => ({
    snippets: editorSnippets(),
    decorations: editorDecorations(),
    frontmatter: frontmatter(),
    onOverBudget: (pluginId) => noteEditorStopped(pluginId, 'decorations'),
    ...(host.hasHooks() && { onType: (request) => host.onType(path(), request) }),
    ...(editorSuggestPlugins().length > 0 && { suggest: (request) => host.suggest({ ...request, page: path() }) }),
  }));
}
