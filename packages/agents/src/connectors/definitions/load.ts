import { DefinitionScope, integrationsDirOf, type ConnectorListRow, type EngineClient } from '@corvelane/protocol';
import { machineryTree } from '../../workspace-tree.ts';
import { parseConnector } from './pages.ts';

type Reading = Pick<EngineClient, 'workspace.tree' | 'page.read'>;

/** The team's connectors, then the person's own. A page that cannot be read is left out. */
export async function loadConnectors(engine: Reading): Promise<ConnectorListRow[]> {
  const tree = await machineryTree(engine);
  const folders = DefinitionScope.options.map((scope) => tree.find(({ path }) => path === integrationsDirOf(scope)));
  const pages = folders.flatMap((folder) => folder?.children ?? []).filter(({ kind }) => kind === 'page');
  const read = await Promise.allSettled(
    pages.map(async ({ path }) => parseConnector(path, (await engine['page.read']({ path })).markdown)),
  );
  return withoutCopies(read.flatMap((row) => (row.status === 'fulfilled' ? [row.value] : [])));
}

/** Secrets, sign-in and consent hang on the id, so a copied page must not share them. */
function withoutCopies(rows: readonly ConnectorListRow[]): ConnectorListRow[] {
  const names = new Map<string, string>();
  return rows.map((row) => {
    if (!row.connector) return row;
    const first = names.get(row.connector.id);
    if (first !== undefined) return { ...row, connector: null, problem: `has the same id as “${first}”` };
    names.set(row.connector.id, row.name);
    return row;
  });
}
