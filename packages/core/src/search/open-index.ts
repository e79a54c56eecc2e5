import type { DatabaseSync } from 'node:sqlite';
import type { FileStore } from '@corvelane/storage';
import { openIndexDb, removeIndexDb } from '../db/index-db.ts';
import { isUnreadable } from '../db/migrations.ts';
import { SearchIndex } from './full-text.ts';

interface OpenIndex {
  indexDb: DatabaseSync;
  index: SearchIndex;
}

/** Opens the index of a folder's pages and brings it up to date. A damaged one is made anew from the files. */
export async function openIndex(root: string, files: FileStore): Promise<OpenIndex> {
  try {
    return await openCurrent(root, files);
  } catch (error) {
    if (!isUnreadable(error)) throw error;
    console.error('the search index is damaged and is made anew', error);
    removeIndexDb(root);
    return openCurrent(root, files);
  }
}

async function openCurrent(root: string, files: FileStore): Promise<OpenIndex> {
  const indexDb = openIndexDb(root);
  try {
    const index = new SearchIndex(indexDb);
    await refreshIndex(index, files);
    return { indexDb, index };
  } catch (error) {
    indexDb.close();
    throw error;
  }
}

/** Takes in what changed on disk. A page that nobody can read keeps none of the others from being found. */
export async function refreshIndex(index: SearchIndex, files: FileStore): Promise<void> {
  try {
    await index.rebuild(files);
  } catch (error) {
    if (isUnreadable(error)) throw error;
    console.error('not every page could be read for the search', error);
  }
}
