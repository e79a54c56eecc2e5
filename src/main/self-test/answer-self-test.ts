import { join } from 'node:path';
import { embeddingModel } from '../engine/init-message.ts';
import { userDataFolder } from '../start/folders.ts';
import { APP_FOLDER, appDisplayName, isPackaged, nodeRuntimePath } from '../start/identity.ts';

/** Says in one line whether the native pieces of this build work on this computer, and ends the process. */
export async function answerSelfTest(): Promise<void> {
  try {
    // An extension that does not even load is to be told like any other failure.
    const { selfTestProbes } = await import('./probes.ts');
    const { runSelfTest, selfTestExitCode } = await import('./self-test.ts');
    const report = await runSelfTest(
      selfTestProbes({
        embedderScript: join(APP_FOLDER, 'src/workers/embedder.worker.ts'),
        embedding: embeddingModel(userDataFolder(appDisplayName(isPackaged))),
        nodeRuntime: nodeRuntimePath,
      }),
    );
    process.stdout.write(`${JSON.stringify(report)}\n`, () => process.exit(selfTestExitCode(report)));
  } catch (error) {
    console.error('the self test could not run', error);
    process.exit(1);
  }
}
