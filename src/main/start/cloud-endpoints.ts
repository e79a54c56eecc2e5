import { DESKTOP_DEV_SCHEME, DESKTOP_SCHEME } from '@corvelane/protocol/model/cloud/cloud-account';

export interface CloudEndpoints {
  api: string;
  /** The website on which people manage their account. */
  site: string;
  /** Of the links through which the browser hands a finished sign-in back. */
  scheme: string;
}

export function cloudEndpoints(packaged: boolean, env: NodeJS.ProcessEnv = process.env): CloudEndpoints {
  // Whoever hands out a build gives it the addresses of their service.
  if (packaged)
    return { api: 'https://api.corvelane.example', site: 'https://corvelane.example', scheme: DESKTOP_SCHEME };
  return {
    api: env['CORVELANE_CLOUD_API'] || 'http://localhost:4000',
    site: env['CORVELANE_CLOUD_SITE'] || 'http://localhost:4200',
    scheme: DESKTOP_DEV_SCHEME,
  };
}
