/*
 * Builds the errors an instance can be stopped with, each pairing a sentence for people with a
 * code for programs; the instance keeps one and throws that same object at later calls.
 */
import { PluginStoppedError } from '@corvelane/protocol/model/plugins/plugin-errors';

export const suspended = (pluginId: string): PluginStoppedError =>
  new PluginStoppedError(`plugin instance "${pluginId}" is suspended`, 'plugin-suspended');

export const disabledNow = (pluginId: string, reason: string): PluginStoppedError =>
  new PluginStoppedError(`plugin "${pluginId}" is disabled for this session (${reason})`, 'plugin-disabled');

export const leftUnusable = (pluginId: string): PluginStoppedError =>
  new PluginStoppedError(
    `plugin instance "${pluginId}" stopped: a budget interrupt left its engine unusable`,
    'plugin-engine-unusable',
  );
