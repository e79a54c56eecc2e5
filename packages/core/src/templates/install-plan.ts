import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type {
  TemplateInstallPreview,
  TemplateSchedule,
  TemplateSettings,
  TemplateWrite,
} from '@corvelane/protocol/model/plugins/templates';
import type { TaskDefinition } from '@corvelane/protocol/model/work/tasks';
import type { AskValues } from './placeholders.ts';
import type { Bundle } from './read-bundle.ts';
import type { WorkspaceView } from './workspace-view.ts';

export interface PlannedTask extends Pick<TaskDefinition, 'schedule' | 'at' | 'on' | 'requireReview'> {
  readonly name: string;
  /** The name of its agent. */
  readonly agent: string | undefined;
  readonly prompt: string;
}

export interface FileToWrite {
  readonly path: string;
  readonly bytes: Uint8Array;
}

export type InstallAction =
  | { readonly kind: 'folder'; readonly path: string }
  | ({ readonly kind: 'file' } & FileToWrite)
  | { readonly kind: 'skill'; readonly page: string; readonly files: readonly FileToWrite[] }
  | ({ readonly kind: 'agent'; readonly name: string; readonly hasRoutine: boolean } & FileToWrite)
  | { readonly kind: 'task'; readonly isTemplate: boolean; readonly task: PlannedTask };

export interface PlannedWrite {
  readonly shown: TemplateWrite;
  /** An earlier install that was cut short made it; only its switch is still set. */
  readonly isResumed?: true;
  readonly action: InstallAction;
}

/** The agents and tasks of an install that was cut short, by the names that it gave them. */
export type Resume = NonNullable<TemplateInstallRecord['incomplete']>;

export interface InstallPlan {
  readonly preview: Omit<TemplateInstallPreview, 'previewId'>;
  /** In the order in which they are made. */
  readonly writes: readonly PlannedWrite[];
  /** The settings as they hold: the destination spelled as the workspace has it. */
  readonly settings: TemplateSettings;
  /** What the install brings or was pointed to; its artifacts may use these folders without a question. */
  readonly ownFolders: readonly string[];
}

/** What each part of the plan is made from. */
export interface Planning {
  readonly bundle: Bundle;
  readonly view: WorkspaceView;
  readonly resume: Resume | undefined;
  readonly values: AskValues;
  /** What stands before every path of the template's content. */
  readonly prefix: string;
  readonly allows: string[];
  readonly schedules: TemplateSchedule[];
}

export const outcomeOf = (isThere: boolean): 'keeps' | 'new' => (isThere ? 'keeps' : 'new');
