import { WorkspaceSettingsFile, WorkspaceSettingsPatch } from '../../model/settings/settings.ts';
import { DefinitionScope } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Count, Nothing } from './fields.ts';

const Settings = record({ settings: WorkspaceSettingsFile });

export const settingsMethods = {
  /** Moves an agent, skill or connector; tasks of an agent that moved wait until they are given one again. */
  'definition.move': method(
    record({ path: z.string(), to: DefinitionScope }),
    record({ path: z.string(), pausedTasks: Count }),
  ),
  'settings.get': method(Nothing, Settings),
  'settings.patch': method(record({ patch: WorkspaceSettingsPatch }), Settings),
};
