/** The reason with which a turn is aborted whose conversation is deleted. One that has not begun writes nothing any more. */
export class ConversationDeleted extends Error {
  override readonly name = 'ConversationDeleted';
  constructor() {
    super('This conversation was deleted.');
  }
}
