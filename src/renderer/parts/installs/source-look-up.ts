import { computed, DestroyRef, inject, signal } from '@angular/core';
import { turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';

/** Whoever pauses for so long has finished typing. */
const TYPING_MS = 500;

/** Where to look at once; the folder that a source names may be on another computer. */
export interface OfferedSource {
  readonly source: string;
  readonly chooseFolder: boolean;
}

interface Looking<Entry> {
  readonly look: (source: string) => Promise<{ id: string; entries: Entry[]; error?: string }>;
  /** What the system's box for folders says. */
  readonly folder: readonly [title: string, button: string];
  /** Hears what can be installed, and of nothing as soon as the source changes. */
  readonly found: (usable: readonly Entry[]) => void;
}

export type SourceLookUp<Entry = unknown> = ReturnType<typeof sourceLookUp<Entry & { error?: string }>>;

/** Finds the packages at a source that the person types or picks. Lives as long as the component that makes it. */
export function sourceLookUp<Entry extends { error?: string }>({ look, folder, found }: Looking<Entry>) {
  const engine = inject(EngineService);
  const source = signal('');
  const looking = signal(false);
  const error = signal<string | null>(null);
  /** What the engine calls the source that was looked at. */
  const id = signal<string | null>(null);
  const entries = signal<readonly Entry[]>([]);
  const canLook = computed(() => source().trim() !== '' && !looking());
  /** An answer to what the box no longer says is nobody's. */
  const newest = turns();
  let typing: ReturnType<typeof setTimeout> | undefined;
  inject(DestroyRef).onDestroy(() => {
    clearTimeout(typing);
    newest();
  });

  /** For every key typed. */
  function setSource(text: string): void {
    clearTimeout(typing);
    newest();
    looking.set(false);
    source.set(text);
    id.set(null);
    entries.set([]);
    found([]);
    error.set(null);
    if (text.trim()) typing = setTimeout(() => void preview(), TYPING_MS);
  }

  async function preview(): Promise<void> {
    clearTimeout(typing);
    if (!canLook()) return;
    const isNewest = newest();
    looking.set(true);
    error.set(null);
    try {
      const answer = await look(source().trim());
      if (!isNewest()) return;
      id.set(answer.id);
      entries.set(answer.entries);
      found(answer.entries.filter((entry) => entry.error === undefined));
      error.set(answer.error ?? null);
    } catch (failure) {
      if (isNewest()) error.set(errorSentence(failure));
    } finally {
      if (isNewest()) looking.set(false);
    }
  }

  async function browse(): Promise<void> {
    const picked = await engine.pickFolder(...folder);
    if (picked !== null) await lookAt(`local:${picked}`);
  }

  function lookAt(text: string): Promise<void> {
    setSource(text);
    return preview();
  }

  return {
    source: source.asReadonly(),
    looking: looking.asReadonly(),
    /** Also of what is then done with the packages. */
    error,
    id: id.asReadonly(),
    entries: entries.asReadonly(),
    canLook,
    setSource,
    preview,
    browse,
    begin: (offer: OfferedSource): void => void (offer.chooseFolder ? browse() : lookAt(offer.source)),
  };
}
