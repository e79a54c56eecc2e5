/** What a call fails with whose arguments the shell does not take. */
export const IPC_BAD_PAYLOAD = 'cvl.ipc.bad_payload';

/** Finds the code in the message of a failure, which may have other words around it. */
export const CODE_IN_MESSAGE = /cvl\.ipc\.bad_payload(?!\w)/;
