// Where things are inside the sandbox.
export const SANDBOX_ROOT = '/workspace';
export const MOUNTS_ROOT = `${SANDBOX_ROOT}/mounts`;

export const sandboxPathOf = (skillKey: string): string => `${SANDBOX_ROOT}/skills/${skillKey}`;
export const mountPathOf = (mount: string): string => `${MOUNTS_ROOT}/${mount}`;
