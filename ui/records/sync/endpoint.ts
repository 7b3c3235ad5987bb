/** One line to the server: the personal vault, or one share. */
export interface SyncEndpoint {
  /** Something about these files may have changed. Never waits. */
  look(paths: readonly string[]): void;
  /** Once everything seen so far is with the server or waits for a person. Never to be awaited in a file's turn. */
  settled(): Promise<void>;
  stop(): Promise<void>;
}
