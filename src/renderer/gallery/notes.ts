import { Component, signal } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { CollapsingTabs } from '../ui/tabs/collapsing-tabs.ts';
import { CopyButton } from '../ui/controls/copy-button.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Note } from '../ui/status/note.ts';
import { Panel } from '../ui/layout/panel.ts';
import { TABS } from '../ui/tabs/tabs.ts';
import { TIMELINE_MARKER } from '../ui/agents/timeline-marker.ts';

@Component({
  selector: 'cvl-gallery-notes',
  imports: [Button, CollapsingTabs, CopyButton, EmptyState, Icon, Note, Panel, TABS, TIMELINE_MARKER],
  host: { class: 'contents' },
  template: `
    <p cvlNote>The folder holds 12 files that stay as they are.</p>
    <p cvlNote="success">Answered with Meridian 3.</p>
    <p cvlNote="warning">
      <cvl-icon name="lucideTriangleAlert" size="14" />This bundle is not signed by its publisher.
    </p>
    <p cvlNote="error">The provider refused this key.</p>
    <div timelineMarker>
      <span timelineMarkerIcon><i class="cvl-spinner"></i></span><span timelineMarkerContent>Thinking…</span>
    </div>
    <div timelineMarker variant="separator">
      <span timelineMarkerIcon><cvl-icon name="lucideScissors" size="14" /></span>
      <span timelineMarkerContent>Earlier messages summarized</span>
    </div>
    <div timelineMarker variant="border">
      <span timelineMarkerIcon><cvl-icon name="lucideCloudOff" size="14" /></span>
      <span timelineMarkerContent>Changes are kept here until <a href="gallery">the cloud</a> answers.</span>
    </div>
    <div cvlPanel class="h-37">
      <div cvlEmptyState><cvl-icon name="lucideInbox" size="24" />Nothing waits for you.</div>
    </div>
    <div cvlTabs [(value)]="tab">
      <div cvlTabList class="w-80" aria-label="Right panel" [cvlCollapsingTabs]="tabs" [activeTab]="tab()">
        @for (each of tabs; track each.name) {
          <button [cvlTab]="each.name">
            <cvl-icon [name]="each.icon" size="14" /><span class="cvl-tab-label">{{ each.name }}</span>
          </button>
        }
      </div>
    </div>
    <button cvlButton variant="outline" cvlCopyButton="Corvelane" #copy="cvlCopyButton">
      <cvl-icon [name]="copy.copied() ? 'lucideCheck' : 'lucideCopy'" size="14" />Copy
    </button>
  `,
})
export class NotesSection {
  protected readonly tab = signal('Chat');
  protected readonly tabs = [
    { name: 'Chat', icon: 'lucideMessageSquare' },
    { name: 'Info', icon: 'lucideInfo' },
    { name: 'History', icon: 'lucideHistory' },
  ];
}
