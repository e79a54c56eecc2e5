/** What a window must speak to be served. Raise it when a message between window and engine changes its meaning. */
export const PROTOCOL_VERSION = 6;
