// The tools of a turn as an agent program gets them: the workspace's on one server, each connector's on its own.
import { isObject } from '@corvelane/protocol';
import { MCP_SERVER_NAME } from '@corvelane/protocol/model/agents/external-agents';
import { splitPrefixedToolName } from '@corvelane/protocol/model/connectors/connector-tool-names';
import { fromJsonSchema, type StandardSchemaWithJSON } from '@modelcontextprotocol/server';
import { asSchema, type Tool, type ToolSet } from 'ai';
import { firstSentence } from '../../connectors/prompt/server-text.ts';
import { jsonChars } from '../../runtime/model/json-chars.ts';
import { LOAD_TOOLS_NAME } from '../../tools/index.ts';
import { INVALID_CALL_NAME } from '../../tools/invalid-call.ts';

/** These serve our own loop: a program finds tools and corrects its calls by itself. */
const NEVER_OFFERED = new Set([LOAD_TOOLS_NAME, INVALID_CALL_NAME]);

export interface OfferedTool {
  /** As the turn knows it. */
  readonly name: string;
  readonly server: string;
  /** As its server knows it. */
  readonly wireName: string;
  readonly description?: string;
  readonly inputSchema: StandardSchemaWithJSON;
  /** The length of its definition. */
  readonly chars: number;
  readonly tool: Tool;
}

function placementOf(name: string): Pick<OfferedTool, 'server' | 'wireName'> {
  const prefixed = splitPrefixedToolName(name);
  return prefixed ? { server: prefixed.slug, wireName: prefixed.tool } : { server: MCP_SERVER_NAME, wireName: name };
}

/** The turn's own name for a tool of one of its servers. */
export const loopToolName = ({ server, tool }: { server: string; tool: string }): string =>
  server === MCP_SERVER_NAME ? tool : `${server}__${tool}`;

export const offeredTools = (tools: ToolSet): Promise<OfferedTool[]> =>
  Promise.all(
    Object.entries(tools)
      .filter(([name]) => !NEVER_OFFERED.has(name))
      .map(async ([name, tool]) => {
        const place = placementOf(name);
        const { description: said, inputSchema } = tool;
        const description = typeof said === 'function' ? said({ context: undefined } as never) : said;
        const json = await asSchema(inputSchema).jsonSchema;
        const entry = {
          type: 'function',
          name: place.wireName,
          inputSchema: json,
          ...(description && { description }),
        };
        return {
          ...place,
          name,
          inputSchema: describesItself(inputSchema) ? inputSchema : fromJsonSchema(json as never),
          chars: jsonChars(entry),
          ...(description && { description }),
          tool,
        };
      }),
  );

/** Such a schema also fills in what a call leaves out. */
const describesItself = (schema: unknown): schema is StandardSchemaWithJSON =>
  isObject(schema) && isObject(schema['~standard']) && 'jsonSchema' in schema['~standard'];

/** The part of the system prompt that lists the workspace's tools; empty where there are none. */
export function toolsPromptBlock(offered: readonly OfferedTool[]): string {
  const lines = offered
    .filter(({ server }) => server === MCP_SERVER_NAME)
    .map(({ name, description = '' }) => [`- ${name}`, firstSentence(description)].filter(Boolean).join(' — '));
  if (lines.length === 0) return '';
  return [
    '## Workspace tools',
    `Your file, knowledge-base, memory and web tools are the tools on the \`${MCP_SERVER_NAME}\` MCP server. Call them by name:`,
    ...lines,
  ].join('\n');
}
