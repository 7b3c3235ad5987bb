import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import { STATE_FOLDER } from "../vault-files";
import { readDocument, updateDocument } from "../writing/vault-documents";

const PUBLISHED_PATH = `${STATE_FOLDER}/published-notes.json`;

/**
 * Remembers until when notes were private. The versions of what lies beside a note, such as its canvas, don't tell who could see
 * it at their time.
 */
export class PublishedNotes {
  private noted: Promise<unknown> = Promise.resolve();

  constructor(private readonly data: DataLayerInternals) {
    data.index.onVaultIndexChange(({ changes }) => {
      const published = changes.flatMap(({ kind, id, meta, changedKeys }) => {
        const isNews = kind === "updated" && changedKeys?.some((key) => key === "private" || key === "locked");
        return isNews && meta && !isWithheld(meta) ? id : [];
      });
      if (published.length > 0) this.noted = this.noted.then(() => this.note(published));
    });
  }

  /** Whether a note was private at a time, or has been since. */
  async wasPrivateSince(noteId: string, time: number): Promise<boolean> {
    await this.noted;
    const publishedAt = (await readDocument(this.data, PUBLISHED_PATH))[noteId];
    return typeof publishedAt === "number" && time <= publishedAt;
  }

  private async note(published: readonly string[]): Promise<void> {
    const now = this.data.now();
    await updateDocument(this.data, PUBLISHED_PATH, (document) => {
      for (const id of published) document[id] = now;
      return { changed: true, value: undefined };
    }).catch((error) => console.warn("Nobody will know until when notes were private", published, error));
  }
}
