import { isInFolder } from "../../../../shared/fs/paths";
import type { NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import { STATE_FOLDER } from "../vault-files";

/** The files that only their owner was to see when somebody asked. Such a note may be deleted, and leave its pictures. */
const SECRET_FILES_PATH = `${STATE_FOLDER}/secret-files.json`;

/** Tells which files besides notes are their owner's alone. */
export class SecretFiles {
  private sealed: { readonly files: readonly NoteMeta[]; readonly shown: ReadonlySet<string> } | null = null;

  /** As the disk has them. Read once: nobody else writes them. */
  private secrets: ReadonlySet<string> | null = null;

  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => {
      this.secrets = null;
    });
  }

  /** Whether nobody else may see a file where these folders are shared. */
  async has(path: string, folders: readonly string[]): Promise<boolean> {
    const isSecret = await this.isShownInPrivate(path, folders);
    const isNoted = (await this.readSecrets()).has(path);
    if (isSecret === null) return isNoted;
    if (isNoted !== isSecret) await this.note(path, isSecret);
    return isSecret;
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

  /** Whether private notes show it, and none of these folders does. Null where no such note shows it. */
  private async isShownInPrivate(path: string, folders: readonly string[]): Promise<boolean | null> {
    const { index } = this.data;
    let isShown = this.shownBySealedNotes().has(path);
    for (let offset = 0, hasMore = true; hasMore; ) {
      const found = await this.data.getFileReferences([{ kind: "path", path }], { offset });
      for (const { source } of found.rows) {
        const note = source.noteId === undefined ? index.getBareFile(source.path) : index.getNoteMeta(source.noteId);
        if (!note) continue;
        if (isWithheld(note)) isShown = true;
        else if (folders.some((folder) => isInFolder(source.path, folder))) return false;
      }
      offset += found.rows.length;
      hasMore = found.hasMore && found.rows.length > 0;
    }
    return isShown ? true : null;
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
