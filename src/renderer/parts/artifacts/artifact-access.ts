import type { Params } from '../../app/engine/contract.ts';
import type { EngineService } from '../../app/engine/engine-service.ts';

type FetchRequest = Omit<Params<'artifact.fetch'>, 'declaredDomains' | 'declaredLocalAddresses'> & {
  declaredDomains: Iterable<string>;
  declaredLocalAddresses: Iterable<string>;
};

/** What an interactive page may do through the window that shows it. */
export const artifactAccess = ({ client, actor }: Pick<EngineService, 'client' | 'actor'>) => ({
  artifactStateRead: async (path: string) => (await client['artifact.state.read']({ path })).state,
  artifactStateWrite: (path: string, state: string) => client['artifact.state.write']({ path, state }),
  artifactFetch: ({ declaredDomains, declaredLocalAddresses, ...request }: FetchRequest) =>
    client['artifact.fetch']({
      ...request,
      declaredDomains: [...declaredDomains],
      declaredLocalAddresses: [...declaredLocalAddresses],
    }),
  writeViaArtifact: (page: { path: string; markdown: string; via: string }) =>
    client['page.write']({ ...page, actor: actor(), propose: false }),
  /** A file that is no page, in the shape of one. */
  readTextFile: async (path: string) => {
    const { bytes } = await client['file.read']({ path });
    return { path, markdown: new TextDecoder('utf-8', { fatal: true }).decode(bytes), frontmatter: {} };
  },
  writeTextFile: async (path: string, content: string) => {
    const { checkpointId } = await client['file.write']({ path, content, actor: actor() });
    return { checkpointId };
  },
});

export type ArtifactAccess = ReturnType<typeof artifactAccess>;
