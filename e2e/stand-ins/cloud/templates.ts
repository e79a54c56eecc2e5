import type { Cloud } from './state.ts';
import { plainRoute, type Reply, type Route } from './route.ts';
import { readArchive, readCatalogue, readCover } from './template-catalogue.ts';

const file = (bytes: Uint8Array | null, contentType: string): Reply =>
  bytes ? { status: 200, headers: { 'content-type': contentType }, body: bytes } : { status: 404 };

/** Anybody may ask. The folder is read at each request, so that it can be worked on meanwhile. */
export const templateRoutes = ({ clock }: Cloud, folder: string): Route[] => [
  plainRoute('GET /api/templates', () => ({
    status: 200,
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(readCatalogue(folder, clock.instant())),
  })),
  plainRoute('GET /api/templates/images/:name', ({ params }) => file(readCover(folder, params['name']!), 'image/png')),
  plainRoute('GET /api/templates/:archive', ({ params }) =>
    file(readArchive(folder, params['archive']!), 'application/zip'),
  ),
];
