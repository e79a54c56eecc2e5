// The little that the browser cannot say to an X display about its own windows, in the display's own words.
import { readFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import { Emitter } from '@corvelane/protocol/util/emitter';

const COOKIE = 'MIT-MAGIC-COOKIE-1';
const FIRST_PORT = 6000;
const PATIENCE_MS = 5000;

const REQUEST = { select: 2, atom: 16, change: 18, read: 20 };
const [REPLY, PROPERTY_CHANGED] = [1, 28];
const PROPERTY_EVENTS = 0x400000;
const EVENT_MASK = 0x800;

interface Property {
  readonly type: number;
  /** How many bits each of its numbers has. */
  readonly format: number;
  readonly value: Buffer;
}

/** A connection to the display that the environment names. */
export class XDisplay {
  readonly changed = new Emitter<{ window: number; property: number }>();
  readonly root: number;
  readonly #socket: Socket;
  readonly #atoms = new Map<string, Promise<number>>();
  /** Those who wait for a reply, by the number of their request. */
  readonly #waiting = new Map<number, (reply: Buffer | undefined) => void>();
  #last = 0;
  #unread: Buffer;

  /** Undefined where there is none, or where it does not let us in. */
  static async open(env: NodeJS.ProcessEnv = process.env): Promise<XDisplay | undefined> {
    const [, host = '', number] = /^(.*):(\d+)(?:\.\d+)?$/.exec(env['DISPLAY'] ?? '') ?? [];
    if (number === undefined) return undefined;
    const socket =
      host === '' || host === 'unix'
        ? connect(`/tmp/.X11-unix/X${number}`)
        : connect(FIRST_PORT + Number(number), host);
    socket.unref();
    return new Promise((resolve) => {
      let answer = Buffer.alloc(0);
      const hear = (part: Buffer): void => {
        answer = Buffer.concat([answer, part]);
        const length = answer.length < 8 ? Infinity : 8 + 4 * answer.readUInt16LE(6);
        if (answer.length < length) return;
        socket.off('data', hear);
        socket.setTimeout(0);
        resolve(answer[0] === 1 ? new XDisplay(socket, answer, length) : undefined);
      };
      socket.on('error', () => resolve(undefined));
      socket.setTimeout(PATIENCE_MS, () => {
        socket.destroy();
        resolve(undefined);
      });
      socket.on('data', hear);
      socket.write(greeting(cookieFor(number, env)));
    });
  }

  private constructor(socket: Socket, setup: Buffer, length: number) {
    const vendor = padded(setup.readUInt16LE(24));
    this.root = setup.readUInt32LE(40 + vendor + 8 * setup.readUInt8(29));
    this.#socket = socket;
    this.#unread = setup.subarray(length);
    socket.on('data', (part: Buffer) => this.#read(part));
    socket.on('close', () => this.#waiting.forEach((take) => take(undefined)));
  }

  close(): void {
    this.#socket.destroy();
  }

  /** The number that the display has for a name. */
  atom(name: string): Promise<number> {
    const known = this.#atoms.get(name);
    if (known) return known;
    const asked = this.#ask(REQUEST.atom, [name.length], Buffer.from(name)).then(
      (reply) => reply?.readUInt32LE(8) ?? 0,
    );
    this.#atoms.set(name, asked);
    return asked;
  }

  /** From now on `changed` tells of the window's properties. */
  watch(window: number): void {
    this.#send(REQUEST.select, [window, EVENT_MASK, PROPERTY_EVENTS]);
  }

  /** At most so many units of four bytes; undefined where the window has no such property. */
  async read(window: number, name: string, units = 1024): Promise<Property | undefined> {
    const reply = await this.#ask(REQUEST.read, [window, await this.atom(name), 0, 0, units]);
    const format = reply?.[1];
    if (!reply || !format) return undefined;
    const length = (reply.readUInt32LE(16) * format) / 8;
    return { type: reply.readUInt32LE(8), format, value: reply.subarray(32, 32 + length) };
  }

  async write(window: number, name: string, { type, format, value }: Property): Promise<void> {
    const count = (value.length * 8) / format;
    this.#send(REQUEST.change, [window, await this.atom(name), type, format, count], value);
  }

  #ask(code: number, numbers: readonly number[], data?: Uint8Array): Promise<Buffer | undefined> {
    return new Promise((resolve) => {
      if (this.#socket.destroyed) return resolve(undefined);
      this.#waiting.set(this.#send(code, numbers, data), resolve);
    });
  }

  #send(code: number, numbers: readonly number[], data: Uint8Array = new Uint8Array()): number {
    const request = Buffer.alloc(4 + 4 * numbers.length + padded(data.length));
    request.writeUInt8(code, 0);
    request.writeUInt16LE(request.length / 4, 2);
    numbers.forEach((number, i) => request.writeUInt32LE(number, 4 + 4 * i));
    request.set(data, 4 + 4 * numbers.length);
    this.#socket.write(request);
    this.#last = (this.#last + 1) & 0xffff;
    return this.#last;
  }

  #read(part: Buffer): void {
    this.#unread = Buffer.concat([this.#unread, part]);
    while (this.#unread.length >= 32) {
      const kind = this.#unread.readUInt8(0) & 0x7f;
      const length = 32 + (kind === REPLY ? 4 * this.#unread.readUInt32LE(4) : 0);
      if (this.#unread.length < length) return;
      const message = this.#unread.subarray(0, length);
      this.#unread = this.#unread.subarray(length);
      if (kind === PROPERTY_CHANGED) {
        this.changed.emit({ window: message.readUInt32LE(4), property: message.readUInt32LE(8) });
      } else if (kind <= REPLY) {
        // An error, as of a window that has just gone, answers too.
        const number = message.readUInt16LE(2);
        this.#waiting.get(number)?.(kind === REPLY ? message : undefined);
        this.#waiting.delete(number);
      }
    }
  }
}

const padded = (length: number): number => Math.ceil(length / 4) * 4;

function greeting(cookie: Buffer | undefined): Buffer {
  const name = cookie ? COOKIE : '';
  const greeting = Buffer.alloc(12 + padded(name.length) + padded(cookie?.length ?? 0));
  greeting.write('l');
  greeting.writeUInt16LE(11, 2);
  greeting.writeUInt16LE(name.length, 6);
  greeting.writeUInt16LE(cookie?.length ?? 0, 8);
  greeting.write(name, 12);
  cookie?.copy(greeting, 12 + padded(name.length));
  return greeting;
}

/** What lets the person's own programs in: a file of entries, each of four texts with their lengths. */
function cookieFor(display: string, env: NodeJS.ProcessEnv): Buffer | undefined {
  let file: Buffer;
  try {
    file = readFileSync(env['XAUTHORITY'] || join(homedir(), '.Xauthority'));
  } catch {
    return undefined; // some displays ask for none
  }
  const found: { host: string; cookie: Buffer }[] = [];
  for (let at = 2; at < file.length; at += 2) {
    const [host, number, name, cookie] = Array.from({ length: 4 }, () => {
      const length = at + 2 <= file.length ? file.readUInt16BE(at) : 0;
      at += 2 + length;
      return file.subarray(at - length, at);
    });
    const isFor = number!.length === 0 || number!.toString() === display;
    if (isFor && name!.toString() === COOKIE) found.push({ host: host!.toString(), cookie: cookie! });
  }
  return (found.find(({ host }) => host === hostname()) ?? found[0])?.cookie;
}
