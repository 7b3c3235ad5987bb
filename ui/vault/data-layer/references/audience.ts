import type { NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import type { FileAudience } from "../operations/references";

/** Tells by the notes that show a file who may see it. */
export class FileAudiences {
  private sealed: { readonly files: readonly NoteMeta[]; readonly shown: ReadonlySet<string> } | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  async of(path: string): Promise<FileAudience | null> {
    const { index } = this.data;
    let isShown = this.shownBySealedNotes().has(path);
    for (let offset = 0, hasMore = true; hasMore; ) {
      const found = await this.data.getFileReferences([{ kind: "path", path }], { offset });
      for (const { source } of found.rows) {
        const note = source.noteId === undefined ? index.getBareFile(source.path) : index.getNoteMeta(source.noteId);
        if (note && !isWithheld(note)) return "others";
        isShown ||= note !== null;
      }
      offset += found.rows.length;
      hasMore = found.hasMore && found.rows.length > 0;
    }
    return isShown ? "owner" : null;
  }

  /** The text of a locked note can't be searched, but its header lists the files that it shows. */
  private shownBySealedNotes(): ReadonlySet<string> {
    const files = this.data.listFiles();
    if (this.sealed?.files !== files) {
      this.sealed = { files, shown: new Set(files.flatMap(({ lockedAssets }) => lockedAssets ?? [])) };
    }
    return this.sealed.shown;
  }
}
