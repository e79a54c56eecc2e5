import { ConnectorsStateFile } from '@corvelane/protocol/model/connectors/connectors';
import { versionedJsonStore } from '@corvelane/storage/versioned-store';

/** What belongs to connectors on this device and is no secret. */
export interface DeviceState {
  read(): Promise<ConnectorsStateFile>;
  /** Writes what the function has changed, if anything. */
  change(edit: (state: ConnectorsStateFile) => void): Promise<void>;
}

export function connectorsDeviceState(filePath: string): DeviceState {
  const store = versionedJsonStore({
    filePath,
    schema: ConnectorsStateFile,
    format: { key: 'formatVersion', version: 2 },
    fresh: () => ConnectorsStateFile.parse({ formatVersion: 2 }),
  });
  return {
    read: () => store.read(),
    change: (edit) =>
      store.update((state) => {
        const before = JSON.stringify(state);
        edit(state);
        return { result: undefined, ...(JSON.stringify(state) !== before && { write: state }) };
      }),
  };
}

/** Whether the person let the connector start the program that it has now. */
export function isAllowed({ consent, bundles }: ConnectorsStateFile, id: string): boolean {
  const answer = consent[id];
  return answer?.granted === true && answer.bundle === bundles[id];
}
