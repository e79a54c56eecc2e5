import { join } from 'node:path';
import { existsSync } from 'node:fs';
import { writeFileAtomic } from '@corvelane/storage/atomic-write';

/** Every name carries the template's version, so an image that is here never changes. */
const TEMPLATE_IMAGE_NAME = /^[a-z0-9-]+-\d+\.\d+\.\d+(?:-\d+)?\.png$/;
const PATIENCE_MS = 30_000;

interface TemplateImages {
  folder: string;
  /** The address of the cloud service, which keeps the catalog. */
  api: string;
}

/** The image's file, fetched first where it is not here yet; null for any other name and when nothing came. */
export async function templateImageFile({ folder, api }: TemplateImages, name: string): Promise<string | null> {
  if (!TEMPLATE_IMAGE_NAME.test(name)) return null;
  const file = join(folder, name);
  if (existsSync(file)) return file;
  try {
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const response = await fetch(`${api}/api/templates/images/${name}`, { redirect: 'error', signal });
    if (!response.ok) return null;
    await writeFileAtomic(file, await response.bytes());
    return file;
  } catch (error) {
    console.warn(`templates: the image ${name} could not be fetched`, error);
    return null;
  }
}
