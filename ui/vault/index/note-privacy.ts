import type { IVaultFs } from "../../../shared/fs/types";
import { hashOf } from "../../../shared/json/digest";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { notePath } from "./path-rules";
import type { NoteMeta } from "./records";

export interface NotePrivacy {
  readonly private: boolean;
  /** Null when the index doesn't know the note. */
  readonly path: string | null;
}

/** What a file was when the probe looked, so that a later step can tell whether it still is. */
export interface ObservedNoteFile {
  readonly path: string;
  readonly kind: "file" | "dir";
  /** -1 for a file that isn't there, as its time. */
  readonly size: number;
  readonly modifiedAt: number;
  /** Only when the file was read. */
  readonly contentHash?: string;
}

export interface NotePrivacyPorts {
  readonly fs: Pick<IVaultFs, "stat" | "read">;
  /** The index has been compared with the vault, so that an unchanged file need not be read. */
  readonly isIndexTrusted: boolean;
  getNoteMeta(noteId: string): NoteMeta | null;
  /** What the caller knows of the notes already. */
  readonly known?: ReadonlyMap<string, NotePrivacy>;
}

/** Tells before a folder is shared which notes are private. It looks at each note once: make one for each check. */
export class NotePrivacyProbe {
  readonly observedFiles: ObservedNoteFile[] = [];
  bodyReads = 0;
  private readonly answers = new Map<string, Promise<NotePrivacy>>();

  constructor(private readonly ports: NotePrivacyPorts) {}

  async probeNotePrivacy(noteId: string): Promise<NotePrivacy> {
    const known = this.ports.known?.get(noteId);
    if (known) return known;
    const answer = this.answers.get(noteId) ?? this.look(noteId);
    this.answers.set(noteId, answer);
    return answer;
  }

  private async look(noteId: string): Promise<NotePrivacy> {
    const { fs, isIndexTrusted } = this.ports;
    const meta = this.ports.getNoteMeta(noteId);
    if (!meta) return { private: false, path: null };
    const path = notePath(meta);
    let isPrivate = meta.private === true;
    const stat = await fs.stat(path).catch(() => null);
    const { kind, size, modifiedAt } = stat ?? { kind: "file", size: -1, modifiedAt: -1 };
    let contentHash: string | null = null;
    if (stat?.kind === "file" && !(isIndexTrusted && stat.modifiedAt === meta.lastModified)) {
      const bytes = await fs.read(path).catch(() => null);
      if (bytes) {
        this.bodyReads += 1;
        contentHash = await hashOf(bytes);
        isPrivate = parseFrontmatter(new TextDecoder().decode(bytes)).data["private"] === true;
      }
    }
    this.observedFiles.push({ path, kind, size, modifiedAt, ...(contentHash !== null && { contentHash }) });
    return { private: isPrivate, path };
  }
}
