/*
 * Opens an office package and brings either kind of file into one common document shape. The
 * extension says what to expect, and the content type of the main part has to agree before a
 * reader starts. One view state goes through the reader and gathers the notices returned at the
 * end. Errors after opening are normalized, and the archive is closed whichever way it ends.
 */
import { mergeOfficeLimits, type OfficeArchiveLimits } from "../../import/ooxml/budget";
import { normalizeOfficeError, OfficePackageError } from "../../import/ooxml/errors";
import { findRelationshipTarget, openOfficePackage } from "../../import/ooxml/package";
import type { OfficeDocument } from "./document";
import { readDocxDocument } from "./docx-reader";
import { OFFICE_ARCHIVE_LIMITS, OFFICE_VIEW_LIMITS, type OfficeViewLimits } from "./limits";
import { readPptxSlides } from "./pptx-reader";
import { OfficeViewState } from "./view-state";

export interface OfficeDocumentOptions {
  readonly fileName: string;
  readonly signal?: AbortSignal | null | undefined;
  readonly limits?: Partial<OfficeArchiveLimits> | undefined;
  readonly view?: Partial<OfficeViewLimits> | undefined;
}

const OFFICE_TYPE = "application/vnd.openxmlformats-officedocument";
const MAIN_TYPES = {
  docx: `${OFFICE_TYPE}.wordprocessingml.document.main+xml`,
  pptx: `${OFFICE_TYPE}.presentationml.presentation.main+xml`,
};

/** Files that are as sound as any, and that their own programs open for something else than reading. */
const OTHER_KINDS: readonly (readonly [RegExp, code: string])[] = [
  [/macroEnabled/i, "holds-macros"],
  [/slideshow/i, "slide-show"],
  [/template/i, "template"],
];

/** Reads what a Word document or a presentation says. */
export async function readOfficeDocument(bytes: Uint8Array, options: OfficeDocumentOptions): Promise<OfficeDocument> {
  const { fileName, signal } = options;
  const kind = /\.(docx|pptx)$/i.exec(fileName)?.[1]?.toLowerCase() as keyof typeof MAIN_TYPES | undefined;
  // Refused by name alone, before the bytes are opened.
  if (!kind) throw new OfficePackageError("unsupported-extension");
  const limits = mergeOfficeLimits(OFFICE_ARCHIVE_LIMITS, options.limits);
  const state = new OfficeViewState(mergeOfficeLimits<OfficeViewLimits>(OFFICE_VIEW_LIMITS, options.view));
  const opened = await openOfficePackage(bytes, { limits, signal });
  try {
    const main = findRelationshipTarget(opened.relationships.get(""), "officeDocument");
    const type = opened.contentTypes.get(main ?? "") ?? "";
    if (!main || type !== MAIN_TYPES[kind]) {
      // The first pattern that fits wins, so a template with macros is reported for its macros.
      const [, code = "unsupported-package"] = OTHER_KINDS.find(([pattern]) => pattern.test(type)) ?? [];
      throw new OfficePackageError(code, { entry: main ?? undefined });
    }
    const { features, archive } = opened;
    // Noted before the content is read, so these come ahead of the reader's own notices.
    if (features.macros) state.notices.add("Macros");
    if (features.embeddedObjects) state.notices.add("Embedded objects");
    if (features.externalReferences) state.notices.add("External resources (links require activation)");
    // The fields of the other kind are filled with empty lists, so a document has the same fields
    // whichever kind it is.
    const content =
      kind === "docx"
        ? { ...(await readDocxDocument(opened, main, state)), slides: [] }
        : { blocks: [], images: [], slides: await readPptxSlides(opened, main, state) };
    archive.budget.cancel();
    return { kind, ...content, notices: [...state.notices] };
  } catch (error) {
    throw normalizeOfficeError(error, signal);
  } finally {
    // A failure to close is swallowed, since throwing here would replace the result or the error
    // already on its way out.
    await opened.archive.close().catch(() => {});
  }
}
