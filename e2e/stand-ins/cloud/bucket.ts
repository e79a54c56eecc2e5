// The storage behind the addresses that the cloud hands out. It knows nobody, only signatures.
import { SIGNED_HEADER } from './blobs.ts';
import { plainRoute, type Reply, type Route } from './route.ts';
import type { Cloud } from './state.ts';

const denied = (why: string): Reply => ({
  status: 403,
  headers: { 'content-type': 'application/xml' },
  body: `<Error><Code>AccessDenied</Code><Message>${why}</Message></Error>`,
});

export function bucketRoutes(cloud: Cloud): Route[] {
  // An address without `until` falls back to a date long gone and so counts as lapsed.
  const hasLapsed = (query: URLSearchParams): boolean => cloud.clock.isPast(query.get('until') ?? '1970-01-01');

  return [
    plainRoute('PUT /bucket/parts/:upload/:part', ({ request, params, query, body }) => {
      const upload = cloud.uploads.get(params['upload'] ?? '');
      const part = Number(params['part']);
      if (!upload || hasLapsed(query)) return denied('Request has expired');
      const { [SIGNED_HEADER]: checksum, 'content-type': contentType } = request.headers;
      // The header has to repeat the checksum declared for this part, and a content type must not
      // be sent at all. The bytes themselves are not digested here; completion does that.
      if (checksum !== upload.declared[part - 1] || contentType !== undefined) {
        return denied('The signature covers other headers');
      }
      // Sending a part again replaces the earlier bytes under the same number.
      upload.received.set(part, Buffer.isBuffer(body) ? body : Buffer.alloc(0));
      return { status: 200 };
    }),

    plainRoute('GET /bucket/blobs/:id', ({ request, params, query }) => {
      const blob = cloud.blobs.get(params['id'] ?? '');
      if (!blob || hasLapsed(query)) return denied('Request has expired');
      const { cookie, authorization } = request.headers;
      // The address already carries its permission, so a client must fetch it without the cookie
      // or authorization it uses for the cloud's own routes.
      if (cookie ?? authorization) return denied('Only one way to sign a request is allowed');
      return { status: 200, headers: { 'content-type': blob.contentType }, body: blob.bytes };
    }),
  ];
}
