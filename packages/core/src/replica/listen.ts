/*
 * Subscribes the replica to the engine and turns what it hears into recorded operations, unsent
 * marks, newly held identities and looks at single paths. What a remote change causes is not
 * recorded or marked as this device's own, though its files are still held again. Where a look
 * fails, or a tree change names no paths, `walkDue` is set instead.
 */
import { cloudTrash } from './cloud-trash.ts';
import { noticeFiles } from './folder/following.ts';
import { noteFolderIsBack } from './folder/lost-folder.ts';
import { heldAgain } from './held-files.ts';
import { attachIfReady, detach, settleOpen } from './pages/open-pages.ts';
import { publish } from './pages/waiting-texts.ts';
import { record } from './push/recording.ts';
import { isRemoteChange } from './remote-changes.ts';
import { hasText, neverArrived, type ReplicaState } from './state.ts';
import { markUnsent } from './transfers.ts';

/** Hears what happens in the folder. Answers how to stop. */
export function listen(replica: ReplicaState): () => void {
  const { engine, registry, working } = replica;
  const notice = (paths: readonly string[]): void => {
    // Nobody awaits this, so a failure has to end here; the flag keeps it from being forgotten.
    noticeFiles(replica, paths).catch(() => (replica.walkDue = true));
  };
  // Set before the subscriptions, since `heldAgain` may end in this call when an inode is already
  // held for another resource.
  replica.noticeLater = (path) => notice([path]);

  const stops = [
    engine.trash.serveCloud(cloudTrash(replica)),
    engine.holdNames((path) => neverArrived(replica, path)),
    engine.operations.on((operation) => {
      if (isRemoteChange()) return;
      record(replica, operation);
      replica.waiting.emit();
    }),
    engine.documents.on(({ kind, path, shadow }) => {
      if (kind === 'closed') {
        detach(replica, shadow);
        return heldAgain(replica, path);
      }
      // Another program made it, and nobody has noticed yet.
      if (!registry.live(path) && !isRemoteChange()) notice([path]);
      attachIfReady(replica, path, shadow);
    }),
    engine.docOnDisk.on(({ path }) => {
      heldAgain(replica, path);
      const page = registry.live(path);
      if (page) settleOpen(replica, page.id);
    }),
    engine.followOutsideMoves(async (path) => {
      // Waiting for a turn inside one would never end.
      if (working.getStore() || isRemoteChange()) return;
      // Awaited, unlike `notice`: the promise settles once the look is over, and a failed look
      // does not reject it.
      await noticeFiles(replica, [path]).catch(() => (replica.walkDue = true));
    }),
    engine.events.on((event) => {
      if (event.type === 'page.changed') {
        // Comes before the remote check, because a file written for a remote change has a new
        // identity as well.
        heldAgain(replica, event.path);
        if (isRemoteChange()) return;
        const page = registry.live(event.path);
        if (!page) return notice([event.path]);
        // At once: the application may end before it is sent. What another program did is found again by its file.
        if (event.origin === 'local' && hasText(page) && page.metadataRevision > 0) markUnsent(replica, page.id);
        void publish(replica, event.path);
      }
      if (event.type === 'workspace.folder' && event.there) noteFolderIsBack(replica);
      if (event.type !== 'tree.changed') return;
      // With no paths nothing is held again here.
      for (const path of event.paths ?? []) heldAgain(replica, path);
      if (isRemoteChange()) return;
      if (event.paths) notice(event.paths);
      else replica.walkDue = true;
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
