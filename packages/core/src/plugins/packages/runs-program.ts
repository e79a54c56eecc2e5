import { textField, type ConnectorFields } from '@corvelane/protocol';

const LOCAL_PROGRAM: ConnectorFields['transport'] = 'stdio';

/** Whether a package starts a program on the computer, which no sandbox holds. Unreadable definitions start nothing. */
export async function pluginRunsProgram(
  connectors: readonly string[] = [],
  read: (path: string) => Promise<string>,
): Promise<boolean> {
  const transportOf = async (path: string): Promise<string | undefined> =>
    textField(JSON.parse(await read(path)), 'transport');
  const transports = await Promise.all(connectors.map((path) => transportOf(path).catch(() => undefined)));
  return transports.includes(LOCAL_PROGRAM);
}
