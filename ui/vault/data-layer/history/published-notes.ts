/*
 * Keeps a list of private periods per note in a JSON document of the vault and answers whether a
 * given time falls into one. Index changes feed the list through a queue of promises, and
 * questions wait for that queue first.
 */
import { TYPES_WITH_OWN_FILES } from "../../../records/files/companions";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import { STATE_FOLDER } from "../vault-files";
import { readDocument, updateDocument } from "../writing/vault-documents";

const PUBLISHED_PATH = `${STATE_FOLDER}/published-notes.json`;

/** From when until when a note was private. Null where that began before anybody noted it, or still is so. */
type PrivateTime = readonly [from: number | null, to: number | null];

/**
 * Remembers when canvases, drawings and handwriting were private. Their versions don't tell who could see them, as those of a
 * note do by its header.
 */
export class PublishedNotes {
  /**
   * Writes run one after another in the order of the changes. Since note catches its own errors,
   * one failed write doesn't block the later ones or wasPrivateAt.
   */
  private noted: Promise<unknown> = Promise.resolve();

  constructor(private readonly data: DataLayerInternals) {
    data.index.onVaultIndexChange(({ changes }) => {
      const changed = changes.flatMap(({ kind, id, meta, changedKeys }) => {
        const isNews = kind === "updated" && changedKeys?.some((key) => key === "private" || key === "locked");
        return isNews && meta && TYPES_WITH_OWN_FILES.has(meta.type) ? [[id, isWithheld(meta)] as const] : [];
      });
      if (changed.length > 0) this.noted = this.noted.then(() => this.note(changed));
    });
  }

  async wasPrivateAt(noteId: string, time: number): Promise<boolean> {
    await this.noted;
    const times = timesOf(await readDocument(this.data, PUBLISHED_PATH), noteId);
    // Both ends count. An unknown start reaches back to 0 and an open end covers any later time:
    // [null, 500] matches 300 but not 501.
    return times.some(([from, to]) => (from ?? 0) <= time && time <= (to ?? time));
  }

  private async note(changed: readonly (readonly [id: string, isPrivate: boolean])[]): Promise<void> {
    const now = this.data.now();
    await updateDocument(this.data, PUBLISHED_PATH, (document) => {
      for (const [id, isPrivate] of changed) {
        const times = timesOf(document, id);
        const last = times.at(-1);
        const isOpen = last?.[1] === null;
        // A period that is already open keeps its first start.
        if (isPrivate) document[id] = isOpen ? times : [...times, [now, null]];
        else document[id] = [...(isOpen ? times.slice(0, -1) : times), [isOpen ? last[0] : (last?.[1] ?? null), now]];
      }
      return { changed: true, value: undefined };
    }).catch((error) => console.warn("Nobody will know when notes were private", changed, error));
  }
}

function timesOf(document: Readonly<Record<string, unknown>>, noteId: string): readonly PrivateTime[] {
  const times = document[noteId];
  // Malformed entries are skipped here, and the next update of that note writes the list back
  // without them.
  return Array.isArray(times) ? times.filter(isPrivateTime) : [];
}

function isPrivateTime(time: unknown): time is PrivateTime {
  const isTime = (one: unknown) => one === null || typeof one === "number";
  return Array.isArray(time) && time.length === 2 && time.every(isTime);
}
