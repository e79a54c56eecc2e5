/** How many bytes are read of a table that is plain text. */
export const CSV_LIMIT = 8 * 1024 * 1024;
