import { sha256Hex } from '@corvelane/protocol/util/digest';
import { toolPrefix } from '../turn-connectors.ts';

/** The longest name that every model's provider takes. */
const MAX_PREFIXED_NAME = 64;
const TRUNCATED_TOOL_LENGTH = 33;
const HASH_SUFFIX_LENGTH = 4;

const SERVER_TOOL_NAME = /^[A-Za-z0-9_-]+$/;
export const isFunctionName = (toolName: string): boolean => SERVER_TOOL_NAME.test(toolName);

/** The name by which agents call a connector's tool. */
export function prefixedToolName(slug: string, toolName: string): string {
  const whole = toolPrefix(slug) + toolName;
  if (whole.length <= MAX_PREFIXED_NAME) return whole;
  const hash = sha256Hex(toolName).slice(0, HASH_SUFFIX_LENGTH);
  return `${toolPrefix(slug)}${toolName.slice(0, TRUNCATED_TOOL_LENGTH)}_${hash}`;
}
