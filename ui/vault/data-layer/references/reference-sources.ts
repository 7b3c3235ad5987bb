import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { inkSidecarPaths } from "../../../records/ink/note-paths";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { ReferenceSource, ReferenceSourceFormat } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import { IMPORT_ROUTINES_PATH, pathBesideNote } from "../vault-files";

/** The files beside a note that can hold references, by their endings. */
const BESIDE = [
  [COMPANION_ENDINGS.blocks, "blocks"],
  [COMPANION_ENDINGS.canvas, "canvas"],
  [COMPANION_ENDINGS.ink, "ink"],
  [COMPANION_ENDINGS.drawing, "drawing"],
] as const satisfies readonly (readonly [string, ReferenceSourceFormat])[];

/** Knows which files of the vault can refer to others, and to which note each belongs. */
export class ReferenceSourceFiles {
  /** Drawings and handwriting can lie anywhere, so their notes are only found by going through all of them. */
  private readonly elsewhere = new Map<string, { readonly noteId: string; readonly format: "drawing" | "ink" }>();

  constructor(private readonly data: DataLayerInternals) {}

  source(path: string): ReferenceSource | null {
    const { index, workspace } = this.data;
    const note = index.getNoteMetaByPath(path);
    if (note) return sourceOfNote(note, "markdown", path);
    const bare = index.getBareFile(path);
    if (bare) return sourceOfBareFile(bare);
    if (path === IMPORT_ROUTINES_PATH) return workspace.isPersonal ? ROUTINES : null;
    for (const [suffix, format] of BESIDE) {
      const owner = path.endsWith(suffix) ? this.noteBeside(path.slice(0, -suffix.length)) : null;
      if (owner && referencePathOf(this.data, owner, format) === path) return sourceOfNote(owner, format, path);
    }
    const known = this.elsewhere.get(path);
    const owner = known ? index.getNoteMeta(known.noteId) : null;
    return known && owner && referencePathOf(this.data, owner, known.format) === path
      ? sourceOfNote(owner, known.format, path)
      : null;
  }

  /** Every source once, whether or not its file exists. */
  *list(): Iterable<ReferenceSource> {
    this.elsewhere.clear();
    for (const note of this.data.index.listNoteMeta()) {
      yield sourceOfNote(note, "markdown", notePath(note));
      yield* this.besides(note);
    }
    for (const bare of this.data.index.listBareFiles()) yield sourceOfBareFile(bare);
    if (this.data.workspace.isPersonal) yield ROUTINES;
  }

  /** The other files of a note that can hold references. */
  *besides(note: NoteMeta): Iterable<ReferenceSource> {
    for (const [, format] of BESIDE) {
      const path = referencePathOf(this.data, note, format);
      if (path === null) continue;
      if (format === "drawing" || format === "ink") this.elsewhere.set(path, { noteId: note.id, format });
      yield sourceOfNote(note, format, path);
    }
  }

  /** Whether the source is still what it says, and may be read in this workspace. */
  isReadable(source: ReferenceSource): boolean {
    const { index, workspace } = this.data;
    const { path, ownerPath, noteId, format } = source;
    if (format === "routines") {
      return workspace.isPersonal && path === IMPORT_ROUTINES_PATH && ownerPath === IMPORT_ROUTINES_PATH;
    }
    if (noteId === undefined) {
      if (format !== "markdown" || path !== ownerPath || !index.getBareFile(path)) return false;
    } else {
      const note = this.data.getDerivedReadableMetaById(noteId);
      if (!note || ownerPath !== notePath(note) || path !== referencePathOf(this.data, note, format)) return false;
    }
    if (workspace.isPersonal) return true;
    try {
      workspace.policy.assertCanRead(ownerPath, "read");
      workspace.policy.assertCanRead(path, "read");
      return true;
    } catch {
      return false;
    }
  }

  forget(): void {
    this.elsewhere.clear();
  }

  private noteBeside(stem: string): NoteMeta | null {
    const { index } = this.data;
    return index.getNoteMetaByPath(`${stem}.md`) ?? index.getNoteMetaByPath(`${stem}.markdown`);
  }
}

/** Where a note has its file of this format; null when notes of its kind have none. */
export function referencePathOf(
  data: DataLayerInternals,
  note: NoteMeta,
  format: ReferenceSourceFormat,
): string | null {
  switch (format) {
    case "markdown":
      return notePath(note);
    case "blocks":
      return pathBesideNote(notePath(note), COMPANION_ENDINGS.blocks);
    case "canvas":
      return pathBesideNote(notePath(note), COMPANION_ENDINGS.canvas);
    case "ink":
      return inkSidecarPaths(note)?.sidecarPath ?? null;
    case "drawing":
      return note.type === "drawing" ? data._drawingPathOf(note) : null;
    case "routines":
      return null;
  }
}

const ROUTINES: ReferenceSource = Object.freeze({
  path: IMPORT_ROUTINES_PATH,
  ownerPath: IMPORT_ROUTINES_PATH,
  title: "Import routines",
  format: "routines",
});

function sourceOfNote(note: NoteMeta, format: ReferenceSourceFormat, path: string): ReferenceSource {
  return { path, ownerPath: notePath(note), noteId: note.id, title: note.title, format };
}

function sourceOfBareFile(bare: NoteMeta): ReferenceSource {
  const path = notePath(bare);
  return { path, ownerPath: path, title: bare.title || bare.filename, format: "markdown" };
}
