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

  /** As the disk has them. Read once: nobody else writes them. */
  private secrets: ReadonlySet<string> | null = null;

  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => {
      this.secrets = null;
    });
  }

  async of(path: string): Promise<FileAudience | null> {
    const audience = await this.byNotes(path);
    const isNoted = (await this.readSecrets()).has(path);
    if (audience === null) return isNoted ? "owner" : null;
    const isSecret = audience === "owner";
    if (isNoted !== isSecret) await this.note(path, isSecret);
    return audience;
  }

  private async readSecrets(): Promise<ReadonlySet<string>> {
    if (this.secrets) return this.secrets;
    const paths = await this.data._readJson<unknown>(SECRET_FILES_PATH, []).catch((error: unknown) => {
      // A damaged list keeps nothing else from its readers.
      if (error instanceof SyntaxError) return [];
      throw error;
    });
    this.secrets ??= new Set(Array.isArray(paths) ? paths : []);
    return this.secrets;
  }

  private note(path: string, isSecret: boolean): Promise<void> {
    const { data } = this;
    return data._lockedVaultConfigWrite(SECRET_FILES_PATH, async () => {
      const secrets = new Set(await this.readSecrets());
      if (isSecret) secrets.add(path);
      else secrets.delete(path);
      await data.fs.write(SECRET_FILES_PATH, new TextEncoder().encode(JSON.stringify([...secrets])));
      this.secrets = secrets;
    });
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
