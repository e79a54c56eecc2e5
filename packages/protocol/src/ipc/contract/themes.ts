import { ThemeFolderName, ThemeRow } from '../../model/plugins/themes.ts';
import { record, z } from '../../util/schema.ts';
import { ThemeImportEntry } from '../import-entries.ts';
import { method } from '../rpc.ts';
import { Filled, Nothing, Texts } from './fields.ts';

export const themeMethods = {
  'theme.importPreview': method(
    record({ source: Filled }),
    record({ id: z.string(), entries: z.array(ThemeImportEntry), error: z.string().optional() }),
  ),
  /** Installs themes of a preview, which can be used once. */
  'theme.import': method(record({ id: Filled, names: Texts.min(1) }), record({ count: z.number() })),
  'themes.list': method(Nothing, record({ themes: z.array(ThemeRow) })),
  /** The style sheet made safe, and what was taken out of it. */
  'themes.css': method(
    record({ name: Filled }),
    record({ theme: record({ css: z.string(), dropped: Texts }).nullable() }),
  ),
  'themes.remove': method(record({ name: ThemeFolderName }), Nothing),
};
