import { isInFolder } from "../../../../shared/fs/paths";
import type { ImportCreateOperation } from "../../../import/preview/contracts";
import { alikeScalars, scalarKey, type TabularScalar } from "../../../import/tables/values";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { noteTitleKey } from "../../../note/title-key";
import { notePath } from "../../index/path-rules";
import { scalarPropertyOf } from "../../index/property-rules";
import type { NoteMeta } from "../../index/records";
import { parseNoteText } from "../../locked/note-text";
import type { DataLayerInternals } from "../internals";
import { recordOfHeader } from "../notes/revisions";

/** The opened note that an identity means. */
export function findOpened({ opened }: LockedHolders, identity: TabularScalar): NoteMeta | undefined {
  return alikeScalars(identity)
    .map((form) => opened.get(scalarKey(form)))
    .find((meta) => meta !== undefined);
}

/** The locked notes, as far as one can tell now what identifies them. */
export interface LockedHolders {
  /** By their identities: those that the person has opened. */
  readonly opened: ReadonlyMap<string, NoteMeta>;
  readonly closed: readonly NoteMeta[];
}

export async function readLockedHolders(data: DataLayerInternals, property: string): Promise<LockedHolders> {
  const opened = new Map<string, NoteMeta>();
  const closed: NoteMeta[] = [];
  for (const meta of data.index.listNoteMeta()) {
    // A title can be read without the password.
    if (!meta.locked || scalarPropertyOf(meta, property) !== null) continue;
    try {
      const text = await data.openLockedText(decodeNoteText(await data.fs.read(notePath(meta))));
      const held = scalarPropertyOf(recordOfHeader(parseNoteText(text).frontmatter, meta), property);
      if (held !== null) opened.set(scalarKey(held), meta);
    } catch {
      closed.push(meta);
    }
  }
  return { opened, closed };
}

/**
 * Whether a closed note may be the one that a row would make a second time, for everybody to read. Its title may have
 * changed since an import made it, and its folder is then the one of the others.
 */
export function mayBeClosed({ closed }: LockedHolders, { destination }: ImportCreateOperation): boolean {
  const title = noteTitleKey(destination.title);
  return closed.some((note) => noteTitleKey(note.title) === title || isInFolder(notePath(note), destination.folder));
}
