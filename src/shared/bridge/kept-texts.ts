/** A text that this device keeps because it is in no file yet. */
export interface KeptText {
  readonly id: string;
  /** The id of the workspace that it belongs to. */
  readonly workspace: string;
  readonly kind: 'page' | 'form';
  /** The page's path, or what the form calls itself. */
  readonly name: string;
  readonly text: string;
  /** What the page's file said when the text was last compared with it. */
  readonly base?: string | undefined;
  /** The page's document in the window, in Base64. */
  readonly document?: string | undefined;
}

/** They outlive the window, and this run of the application. */
export interface KeptTextsBridge {
  list(workspace: string): Promise<KeptText[]>;
  /** Replaces what was kept under the id. False while the device is full: it is tried again until there is room. */
  keep(text: KeptText): Promise<boolean>;
  drop(workspace: string, id: string): Promise<void>;
}
