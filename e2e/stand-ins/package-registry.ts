// A stand-in for the package registry in which the vendors publish their programs. What it serves is the stand-in
// program, packed as each vendor packs theirs, or a real archive.
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { brotliCompressSync, gunzipSync } from 'node:zlib';
import { layoutFor, platformKey } from '@corvelane/agents/programs/installed/pins';
import { create } from 'tar';
import { launcher, type ProgramName } from './agent-program/index.ts';
import { close, listen } from './local-server.ts';

const PACKAGES: Readonly<Record<ProgramName, string>> = {
  'claude-agent': '@anthropic-ai/claude-agent-sdk',
  codex: '@openai/codex',
  'grok-build': '@xai-official/grok',
};

/** What goes wrong with the next archives that are fetched. */
export type ArchiveTrouble =
  | 'refused'
  /** Other bytes than the registry told of. */
  | 'wrong digest'
  /** More than the registry told of. */
  | 'oversize'
  /** Stops coming half-way. */
  | 'stalled'
  /** Comes in small pieces, with a pause between them. */
  | 'slow'
  /** Lies elsewhere, where the registry sends whoever asks. */
  | 'redirected';

export interface Release {
  /** Of the vendor's package. */
  readonly version: string;
  /** Where it differs: of the program in it. */
  readonly programVersion?: string;
  /** A real archive in place of the stand-in program. */
  readonly archive?: string;
  /** Written in place of the exact version of the build. */
  readonly pin?: string;
  /** In place of the address of the archive. */
  readonly tarball?: string;
}

export interface PackageRegistry {
  /** What CORVELANE_PACKAGE_REGISTRY is set to. */
  readonly origin: string;
  /** Of all requests, the oldest first, as "GET /path". */
  readonly log: string[];
  /** The newest becomes the latest. */
  publish(name: ProgramName, release: Release): Promise<void>;
  /** Until it is told otherwise; null ends it. */
  trouble: ArchiveTrouble | null;
  /** Answers nothing but errors. */
  down: boolean;
  close(): Promise<void>;
}

interface Stored {
  'dist-tags': Record<string, string>;
  versions: Record<string, object>;
}

const platform = platformKey();
const SLOW_PIECES = 20;

export async function startPackageRegistry(): Promise<PackageRegistry> {
  const documents = new Map<string, Stored>();
  const archives = new Map<string, Buffer>();
  const folder = mkdtempSync(join(tmpdir(), 'package-registry-'));
  const log: string[] = [];

  const server = createServer((request, response) => {
    log.push(`${request.method} ${request.url}`);
    answer(request, response).catch((error: unknown) => response.destroy(error as Error));
  });
  const origin = await listen(server);

  async function answer({ url = '', headers }: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = decodeURIComponent(url).slice(1);
    const document = documents.get(path);
    const archive = archives.get(path.replace(/^elsewhere\//, ''));
    if (registry.down || !(document ?? archive)) return void response.writeHead(registry.down ? 503 : 404).end();
    if (document) return void response.end(JSON.stringify(document));
    if (archive) await sendArchive(path, archive, headers.range, response);
  }

  async function sendArchive(
    path: string,
    archive: Buffer,
    range: string | undefined,
    response: ServerResponse,
  ): Promise<void> {
    if (range) {
      const sized = { 'content-range': `bytes 0-0/${archive.length}` };
      return void response.writeHead(206, sized).end(archive.subarray(0, 1));
    }
    const { trouble } = registry;
    if (trouble === 'refused') return void response.writeHead(403).end();
    if (trouble === 'redirected' && !path.startsWith('elsewhere/')) {
      return void response.writeHead(302, { location: `${origin}/elsewhere/${path}` }).end();
    }
    if (trouble === 'wrong digest') return void response.end(Buffer.alloc(archive.length));
    if (trouble === 'oversize') return void response.end(Buffer.concat([archive, archive]));
    if (trouble !== 'slow' && trouble !== 'stalled') return void response.end(archive);
    response.writeHead(200, { 'content-length': archive.length });
    const piece = Math.ceil(archive.length / SLOW_PIECES);
    for (let at = 0; at < archive.length && !response.destroyed; at += piece) {
      if (trouble === 'stalled' && at > archive.length / 2) return;
      response.write(archive.subarray(at, at + piece));
      // oxlint-disable-next-line no-await-in-loop -- slowly
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    response.end();
  }

  const documentOf = (name: string): Stored => {
    const document = documents.get(name) ?? { 'dist-tags': {}, versions: {} };
    documents.set(name, document);
    return document;
  };

  const registry: PackageRegistry = {
    origin,
    log,
    trouble: null,
    down: false,
    async publish(name, { version, programVersion, archive, pin, tarball }) {
      const meta = PACKAGES[name];
      const bytes = archive ? readFileSync(archive) : await pack(join(folder, `${name}-${version}`), name);
      // One vendor publishes its builds as versions of the package itself, the others as packages beside it.
      const isAlias = name === 'codex';
      const [build, buildVersion] = isAlias ? [meta, `${version}-${platform}`] : [`${meta}-${platform}`, version];
      const path = `${build}/-/${buildVersion}.tgz`;
      archives.set(path, bytes);
      documentOf(build).versions[buildVersion] = {
        dist: {
          tarball: tarball ?? `${origin}/${path}`,
          integrity: `sha512-${createHash('sha512').update(bytes).digest('base64')}`,
          unpackedSize: gunzipSync(bytes).length,
        },
      };
      const document = documentOf(meta);
      document.versions[version] = {
        ...(programVersion && { claudeCodeVersion: programVersion }),
        optionalDependencies: { [`${meta}-${platform}`]: pin ?? (isAlias ? `npm:${meta}@${buildVersion}` : version) },
      };
      document['dist-tags']['latest'] = version;
    },
    async close() {
      await close(server);
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return registry;
}

/** As the vendor packs it: one of them compresses the program in it once more. */
async function pack(folder: string, name: ProgramName): Promise<Buffer> {
  const { executable, brotli } = layoutFor(name)!;
  const file = join(folder, executable);
  mkdirSync(dirname(file), { recursive: true });
  const program = Buffer.from(launcher(name));
  writeFileSync(file, brotli ? brotliCompressSync(program) : program);
  return Buffer.from(await new Response(create({ gzip: true, cwd: folder }, ['package'])).bytes());
}
