/** Where this launch's scheme addresses lead. The key stands in host names: cookies reach neither fonts nor fetches. */
export interface Place {
  port: number;
  key: string;
}

/** From `cvl-…://` to the loopback address; anything else comes back as it was. */
export function wireAddress(address: string, { port, key }: Place): string {
  const match = /^cvl-(asset|attachment|sandbox):\/\/([\w-]+)(?=[/?#]|$)\/?(.*)$/is.exec(address);
  if (!match) return address;
  const [, scheme = '', host = '', rest = ''] = match;
  switch (scheme.toLowerCase()) {
    case 'asset':
      return `http://${host}-${key}.cvl-asset.localhost:${port}/${rest}`;
    case 'attachment': // thread ids have capitals, host names do not
      return `http://files-${key}.cvl-attachment.localhost:${port}/${host}/${rest}`;
    default:
      return `http://${host}.cvl-sandbox.localhost:${port}/${rest}`;
  }
}
