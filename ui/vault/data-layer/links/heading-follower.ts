import { HEADING_RENAME_ORIGIN } from "../../../note/links/source-rewrites";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { PrivateNames } from "../workspace/private-names";
import { inLinkTurn } from "./link-turns";
import { linkMaintenance } from "./link-upkeep";
import { followInMarkdownLinks, type HeadingNames } from "./markdown-heading-links";

export interface HeadingChange {
  readonly noteId: string;
  /** What the note said when the links were written. */
  readonly oldBody: string;
  /** The new texts of headings by their old ones. */
  readonly renames: ReadonlyMap<string, string>;
  /** The same as Markdown links write them. */
  readonly names: HeadingNames;
  readonly sessionId: string;
  /** The only files whose links follow. Without it, all do. */
  readonly sources?: ReadonlySet<FileKey>;
}

/** Lets links follow the renamed headings of a note. The caller has the turn of all links. */
export async function followHeadings(data: DataLayerInternals, change: HeadingChange): Promise<void> {
  const { noteId, oldBody, names, sessionId, sources } = change;
  const renames = [...change.renames].map(([oldText, newText]) => ({ oldText, newText }));
  const batch = createIndexChangeBatch();
  try {
    const port = data._refactorDeps(HEADING_RENAME_ORIGIN, batch);
    const hidden = await PrivateNames.of(data);
    const writeBody: typeof port.writeBody = async (sourceId, body, about) => {
      const edit = (text: string) => about.redo(text)?.newBody ?? text;
      // The heading may have been typed on meanwhile. Saved from here, nobody would follow those letters.
      const isTyped = sourceId === noteId && data._text(noteId).retype(edit);
      if (!isTyped) await port.writeBody(sourceId, body, about);
    };
    const shouldSkipSource = (source: string) =>
      hidden.hidesText(source, noteId) || port.shouldSkipSource?.(source) === true;
    await linkMaintenance(data).rewriteLinksForHeadingRenames(
      noteId,
      renames,
      { ...port, writeBody, shouldSkipSource },
      { sessionId, oldBody, ...(sources && { sourceAllowlist: sources }) },
    );
    const followMarkdown = (changes: IndexChangeBatch) =>
      followInMarkdownLinks(data, { noteId, names, sessionId, sources }, changes);
    const references = data._referenceSources();
    if (references.isPrepared) {
      await references.flush();
      await followMarkdown(batch);
    } else followLater(data, followMarkdown);
  } catch (error) {
    console.warn("heading rename refactor failed; note update itself succeeded", error);
  } finally {
    await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }
}

/** Nobody waits for the references of a large vault to be known. */
function followLater(data: DataLayerInternals, follow: (batch: IndexChangeBatch) => Promise<void>): void {
  const followNow = async () => {
    const batch = createIndexChangeBatch();
    await follow(batch);
    await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  };
  data
    ._referenceSources()
    .ensurePrepared()
    .then(() => inLinkTurn(data, followNow))
    .catch((error) => console.warn("Markdown links could not follow a renamed heading", error));
}
