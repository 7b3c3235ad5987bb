import type { ShareEndpoint } from "../share/share-endpoint";
import { shareFolderNameFromEmail } from "../share/share-folder-names";
import type { SyncRunnerOptions } from "./sync-runner";
import type { FilePresence } from "./sync-source";

/** Who else works in the folders of some shares, and how the others see whoever works here. */
export class SharesPresence implements FilePresence {
  private readonly listeners = new Set<() => void>();
  private label: string | null = null;

  constructor(
    { session, client }: Pick<SyncRunnerOptions, "session" | "client">,
    private readonly endpoints: () => readonly ShareEndpoint[],
  ) {
    session
      .withSession((token) => client.me(token))
      .then(({ email }) => {
        this.label = shareFolderNameFromEmail(email);
      })
      // The others see no name then.
      .catch(() => {});
  }

  /** What endpoints need for it. */
  readonly options = {
    memberLabel: () => this.label,
    onPresence: () => {
      for (const listener of [...this.listeners]) listener();
    },
  };

  showWriting(path: string): void {
    for (const endpoint of this.endpoints()) endpoint.showWriting(path);
  }

  editorsOf(path: string): readonly string[] {
    return this.endpoints().flatMap((endpoint) => endpoint.editorsOf(path));
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
}
