/** What is drawn on the page handles its own events, but files may be dropped on it as on any text. */
export const isOwnEvent = ({ type }: Event): boolean => !type.startsWith('drag') && type !== 'drop';
