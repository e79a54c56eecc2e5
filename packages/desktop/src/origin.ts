export interface Answer {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array | ReadableStream<Uint8Array>;
}

/** A request for a scheme address, with host and path exactly as in `scheme://host/path`. */
export interface Ask {
  method: string;
  host: string;
  path: string;
  range?: string;
  signal: AbortSignal;
}

export type SchemeServer = (ask: Ask) => Promise<Answer>;
export type Scheme = 'cvl-asset' | 'cvl-attachment' | 'cvl-sandbox';

export interface Origin {
  readonly port: number;
  serve(scheme: Scheme, server: SchemeServer): void;
  close(): Promise<void>;
}
