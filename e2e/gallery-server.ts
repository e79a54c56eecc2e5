import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { close, listen } from './stand-ins/local-server.ts';

const FOLDER = 'dist/gallery';
const TYPES: Record<string, string> = {
  js: 'text/javascript',
  css: 'text/css',
  json: 'application/json',
  svg: 'image/svg+xml',
  woff2: 'font/woff2',
  html: 'text/html',
};

/** The gallery of the kit: the window alone, without an engine. */
export async function serveGallery(): Promise<{ address: string; close(): void }> {
  const server = createServer((request, response) => {
    const path = new URL(request.url ?? '/', 'http://localhost').pathname;
    const type = TYPES[/\.(\w+)$/.exec(path)?.[1] ?? 'html'];
    // Each test loads the page anew, and the browser keeps compiled code only of what it may keep.
    response.setHeader('Cache-Control', 'max-age=600');
    readFile(type === 'text/html' || !type ? `${FOLDER}/index.html` : FOLDER + path).then(
      (bytes) => response.setHeader('Content-Type', type ?? 'text/html').end(bytes),
      () => response.writeHead(404).end(),
    );
  });
  const origin = await listen(server);
  return { address: `${origin}/gallery`, close: () => void close(server) };
}
