import type { EngineClient } from '@corvelane/protocol';
import type { SystemBridge } from '@corvelane/shared/bridge/system';
import { counted } from '../../../ui/format/counted.ts';
import { errorSentence } from '../../failure-sentences.ts';
import type { Person } from '../person.ts';
import type { Toasts } from '../toasts.ts';
import { bytesOf } from '../uploads.ts';

const PASTED_IMAGE = 'pasted-image.png';

export function files(
  client: EngineClient,
  { actor }: Person,
  refreshTree: () => Promise<void>,
  bridge: Pick<SystemBridge, 'pathForFile'>,
  toast: Toasts,
) {
  return {
    fileExtract: (path: string) => client['file.extract']({ path }),
    readCanvas: async (path: string) => new TextDecoder().decode((await client['file.read']({ path })).bytes),
    /** `basedOn` is the text that the writer read; the write is refused once the file holds another. */
    writeCanvas: async (path: string, content: string, basedOn?: string): Promise<void> => {
      await client['file.write']({ path, content, actor: actor(), basedOn });
    },
    /** Answers the link to the file as the page writes it. */
    attachFile: async (pagePath: string, file: File): Promise<string> => {
      const bytes = await bytesOf(file);
      const { link } = await client['attachment.write']({ pagePath, name: file.name || PASTED_IMAGE, bytes });
      await refreshTree();
      return link;
    },
    createFolder: async (path: string): Promise<void> => {
      await client['folder.create']({ path });
      await refreshTree();
    },

    /** Copies what the person dropped or picked into a folder, and says how it went. */
    importFiles: async (dropped: readonly File[], into: string): Promise<void> => {
      if (dropped.length === 0) return;
      const paths = dropped.map((file) => bridge.pathForFile(file)).filter((path) => path !== '');
      let imported = 0;
      let failed = dropped.length - paths.length;
      if (paths.length) {
        try {
          const answer = await client['files.import']({ paths, into, actor: actor() });
          imported = answer.imported.length;
          failed += answer.failed.length;
        } catch (error) {
          return toast.error(errorSentence(error));
        }
        await refreshTree();
      }
      if (!failed) toast.success(`Added ${imported ? counted(imported, 'file') : counted(paths.length, 'folder')}.`);
      else if (!imported) toast.error(`${counted(failed, 'file')} could not be added.`);
      else toast.error(`Added ${counted(imported, 'file')}. ${failed} could not be added.`);
    },
  };
}
