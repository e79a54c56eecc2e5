import { signal } from '@angular/core';
import type { EngineClient } from '@corvelane/protocol';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Concern } from '../concerns.ts';
import type { EngineConnection } from '../connection/connection.ts';

/** Whether the workspace's folder is where it was. While it is not, nothing here is taken for deleted. */
export function workspaceFolder(client: EngineClient, { onLost }: Pick<EngineConnection, 'onLost'>) {
  const missing = signal<{ emptied: boolean } | null>(null);
  const returns = new Emitter('The return of the folder could not be handled');
  onLost(() => missing.set(null));
  return {
    offers: {
      /** Null as long as all is well. */
      missingFolder: missing.asReadonly(),
      onFolderBack: returns.on,
      /** The files were deleted, and not moved away. */
      confirmEmptied: async (): Promise<void> => {
        await client['workspace.confirmEmptied']({});
      },
    },
    hears: {
      'workspace.folder': ({ there, emptied = false }) => {
        missing.set(there ? null : { emptied });
        if (there) returns.emit();
      },
    },
  } satisfies Concern<object>;
}
