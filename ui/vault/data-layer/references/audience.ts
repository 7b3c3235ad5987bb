import type { NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import type { FileAudience } from "../operations/references";
import { STATE_FOLDER } from "../vault-files";

/** The files that only their owner was to see when somebody asked. Such a note may be deleted, and leave its pictures. */
const SECRET_FILES_PATH = `${STATE_FOLDER}/secret-files.json`;

/** Tells by the notes that show a file who may see it. */
export class FileAudiences {
  private sealed: { readonly files: readonly NoteMeta[]; readonly shown: ReadonlySet<string> } | null = null;

  /** Read once. Nobody else writes them. */
  private secrets: Promise<Set<string>> | null = null;

  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => {
      this.secrets = null;
    });
  }

  async of(path: string): Promise<FileAudience | null> {
    const audience = await this.byNotes(path);
    this.secrets ??= this.data._readJson<unknown>(SECRET_FILES_PATH, []).then(
      (paths) => new Set(Array.isArray(paths) ? paths : []),
      // A damaged list keeps nothing else from its readers.
      () => new Set<string>(),
    );
    const secrets = await this.secrets;
    if (audience === null) return secrets.has(path) ? "owner" : null;
    const isSecret = audience === "owner";
    if (secrets.has(path) === isSecret) return audience;
    if (isSecret) secrets.add(path);
    else secrets.delete(path);
    await this.store(secrets);
    return audience;
  }

  private store(secrets: ReadonlySet<string>): Promise<void> {
    const { data } = this;
    return data._lockedVaultConfigWrite(SECRET_FILES_PATH, () =>
      data.fs.write(SECRET_FILES_PATH, new TextEncoder().encode(JSON.stringify([...secrets]))),
    );
  }

  private async byNotes(path: string): Promise<FileAudience | null> {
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
