import type { CanvasFileElement } from '@corvelane/protocol';
import type { CanvasCollabMessage } from '@corvelane/protocol/model/canvas/canvas-collab';
import { isSyncableElement } from '@corvelane/scene';
import type { SceneFile } from '../canvas-images.ts';
import type { CanvasRoom } from './canvas-room.ts';
import type { LiveImages } from './live-images.ts';
import { followPresence, type UserState } from './presence.ts';
import { atMostEvery, oncePerFrame } from './throttle.ts';

type Elements = readonly CanvasFileElement[];
type Of<Subtype extends CanvasCollabMessage['subtype']> = Extract<CanvasCollabMessage, { subtype: Subtype }>['payload'];
type Bounds = Of<'USER_VISIBLE_SCENE_BOUNDS'>['sceneBounds'];
type Followed = Of<'USER_FOLLOW'>['userToFollow'];
type Pointer = Pick<Of<'MOUSE_LOCATION'>, 'pointer' | 'button'>;

/** Somebody who has the canvas open, as the whiteboard shows them. */
interface Person extends Partial<Pointer> {
  readonly username?: string;
  readonly selectedElementIds?: Record<string, boolean>;
  readonly userState?: UserState;
  readonly isCurrentUser: boolean;
}

/** What living together on a canvas needs of a whiteboard. */
export interface LiveBoard {
  /** With the deleted ones. */
  elements(): Elements;
  selection(): Record<string, boolean>;
  images(): Readonly<Record<string, SceneFile>>;
  /** The part of the canvas that is on screen. */
  bounds(): Bounds;
  /** Brings what others changed onto the whiteboard, which is no step that this person could undo. */
  merge(elements: Elements): void;
  addImages(images: readonly SceneFile[]): void;
  showPeople(people: ReadonlyMap<string, Person>): void;
  /** Marks whom the person follows. */
  showFollowed(followed: Followed | null): void;
  lookAt(bounds: Bounds): void;
  onFollow(listener: (followed: Followed | null) => void): () => void;
  onScroll(listener: () => void): () => void;
  onPointer(listener: (pointer: Pointer) => void): () => void;
}

/** Now and then everybody gets the whole scene, in case something got lost. */
const WHOLE_SCENE_EVERY_MS = 20_000;

const versionOf = (elements: Elements): number => elements.reduce((sum, { version }) => sum + version, 0);

/** Lets the people who have a canvas open at the same time see each other draw. */
export class LiveCanvas {
  readonly #board: LiveBoard;
  readonly #room: CanvasRoom;
  readonly #images: LiveImages;
  readonly #username: () => string;
  readonly #stops: readonly (() => void)[];
  /** The version of each element that the others have from here. */
  readonly #sent = new Map<string, number>();
  /** Of the scene as it was last sent or received. */
  #version: number;
  #people: ReadonlyMap<string, Person> = new Map();
  #followed: Followed | null = null;
  readonly #followers = new Set<string>();
  #pointer: Pointer | null = null;

  readonly #sendWhole = atMostEvery(WHOLE_SCENE_EVERY_MS, () => this.#sendAll('UPDATE'));
  readonly #sendPointer = oncePerFrame(() => {
    if (this.#pointer) this.#say('MOUSE_LOCATION', { ...this.#pointer, selectedElementIds: this.#board.selection() });
  });
  readonly #sendBounds = oncePerFrame(() => {
    const sceneBounds = this.#board.bounds();
    for (const forClientId of this.#followers) this.#say('USER_VISIBLE_SCENE_BOUNDS', { sceneBounds, forClientId });
  });

  constructor(board: LiveBoard, room: CanvasRoom, images: LiveImages, username: () => string, document: Document) {
    this.#board = board;
    this.#room = room;
    this.#images = images;
    this.#username = username;
    this.#version = versionOf(board.elements());
    this.#stops = [
      room.heard.on((message) => this.#hear(message)),
      room.changed.on(({ newcomers }) => this.#roomChanged(newcomers)),
      board.onFollow((followed) => this.#follow(followed)),
      board.onScroll(() => {
        if (this.#followers.size > 0) this.#sendBounds.ask();
      }),
      board.onPointer((pointer) => {
        this.#pointer = pointer;
        this.#sendPointer.ask();
      }),
      images.sent.on(() => this.#sendAll('UPDATE')),
      followPresence(document, (userState) => this.#say('IDLE_STATUS', { userState })),
    ];
  }

  /** Something on the whiteboard may have changed. */
  boardChanged(): void {
    const elements = this.#board.elements();
    const version = versionOf(elements);
    if (version <= this.#version) return;
    this.#version = version;
    this.#send(
      'UPDATE',
      elements.filter(({ id, version: at }) => at > (this.#sent.get(id) ?? -1)),
    );
    this.#sendWhole.ask();
  }

  end(): void {
    for (const stop of this.#stops) stop();
    for (const throttle of [this.#sendWhole, this.#sendPointer, this.#sendBounds]) throttle.cancel();
    this.#images.end();
    this.#room.leave();
  }

  #send(subtype: 'INIT' | 'UPDATE', elements: Elements): void {
    const sent = elements.filter(isSyncableElement);
    for (const { id, version } of sent) this.#sent.set(id, version);
    if (this.#room.state.ready) this.#images.send();
    this.#room.send({ subtype, payload: { elements: sent } });
  }

  #sendAll(subtype: 'INIT' | 'UPDATE'): void {
    const elements = this.#board.elements();
    this.#send(subtype, elements);
    this.#version = Math.max(this.#version, versionOf(elements));
  }

  /** Says something about this person, once the others know who speaks. */
  #say<Subtype extends Exclude<CanvasCollabMessage['subtype'], 'INIT' | 'UPDATE'>>(
    subtype: Subtype,
    said: Omit<Of<Subtype>, 'clientId' | 'username'>,
  ): void {
    const { clientId } = this.#room.state;
    if (clientId === null) return;
    const payload = { clientId, username: this.#username(), ...said };
    this.#room.send({ subtype, payload } as unknown as CanvasCollabMessage);
  }

  #hear({ subtype, payload }: CanvasCollabMessage): void {
    const { clientId } = this.#room.state;
    switch (subtype) {
      case 'INIT':
      case 'UPDATE':
        this.#board.merge(payload.elements);
        // The others have all of this, so that nothing of it goes back to them.
        this.#version = versionOf(this.#board.elements());
        return this.#images.fetch();
      case 'MOUSE_LOCATION':
      case 'IDLE_STATUS': {
        const { clientId: who, ...said } = payload;
        return this.#showPeople(
          new Map(this.#people).set(who, { ...this.#people.get(who), ...said, isCurrentUser: false }),
        );
      }
      case 'USER_FOLLOW':
        if (payload.userToFollow.socketId !== clientId) return;
        if (payload.action === 'FOLLOW') this.#followers.add(payload.clientId);
        else this.#followers.delete(payload.clientId);
        return this.#sendBounds.ask();
      case 'USER_VISIBLE_SCENE_BOUNDS': {
        const isMeant = payload.forClientId === clientId && payload.clientId === this.#followed?.socketId;
        // Two who follow each other would never come to rest.
        if (isMeant && !this.#followers.has(payload.clientId)) this.#board.lookAt(payload.sceneBounds);
      }
    }
  }

  #roomChanged(newcomers: readonly string[]): void {
    const { clientId, clients } = this.#room.state;
    if (newcomers.length > 0) this.#sendAll('INIT');
    for (const follower of this.#followers) if (!clients.includes(follower)) this.#followers.delete(follower);
    if (this.#followed && !clients.includes(this.#followed.socketId)) this.#follow(null);
    // Whoever is alone needs no list of people.
    const shown = clients.length > 1 ? clients : [];
    this.#showPeople(
      new Map(
        shown.map((client) => {
          const isCurrentUser = client === clientId;
          const own = isCurrentUser ? { username: this.#username() } : {};
          return [client, { ...own, ...this.#people.get(client), isCurrentUser }];
        }),
      ),
    );
  }

  #showPeople(people: ReadonlyMap<string, Person>): void {
    this.#people = people;
    this.#board.showPeople(people);
  }

  #follow(next: Followed | null): void {
    const before = this.#followed;
    if (before?.socketId !== next?.socketId) {
      if (before) this.#say('USER_FOLLOW', { userToFollow: before, action: 'UNFOLLOW' });
      if (next) this.#say('USER_FOLLOW', { userToFollow: next, action: 'FOLLOW' });
    }
    this.#followed = next;
    this.#board.showFollowed(next);
  }
}
