import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import type { LinkTargetResolution } from "../../../note/links/resolve-link-target";
import { shellActions } from "../../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { sidecarKindOf } from "../../../vault/fs/classification";
import { isWithheld } from "../../../vault/index/withheld";
import { openAssetTarget } from "../open-asset";
import { lookupAssetLink } from "../preview/asset-links";
import { parseWikilinkParts, type WikilinkClickDetail } from "../preview/wikilinks";
import { type BrokenLink, reconnectLink } from "./reconnect-link";

/** Where in a note to begin. Lines count from 0. */
export interface NotePlace {
  readonly lineNumber?: number;
  readonly highlightLine?: true;
  readonly bookmarkId?: string;
}

/** What a link was pressed: its text, or what `wikilinkClick` tells of it. */
export type PressedLink = string | (Partial<WikilinkClickDetail> & Pick<NotePlace, "bookmarkId">);

/** What a link names that isn't there. */
export interface MissingNote {
  readonly title: string;
  readonly subdir: string;
  /** Whether only a private note tells of it. */
  readonly isPrivate: boolean;
}

export interface LinkHandlers {
  /** Where the links lead. */
  readonly vault: VaultDataLayer | null;
  readonly sourceNoteId?: string;
  readonly openNote?: (noteId: string, place: NotePlace) => void;
  readonly openCanvas?: (canvasId: string) => void;
  readonly openDrawing?: (drawingId: string) => void;
  /** Without it, the file opens in the application's usual way. */
  readonly openAsset?: (path: string, options: { readonly sourceNoteId?: string }) => void;
  readonly openMissing?: (note: MissingNote) => void;
}

/**
 * Opens what is pressed inside an element: notes, drawings and files, and tags as a search. The window does so for all
 * that it shows. A page calls this only to open things its own way.
 */
export function followLinks(element: HTMLElement, ownHandlers: LinkHandlers): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const handlers: LinkHandlers = {
    openNote: (noteId, place) => shellActions.shellNavigate?.("notes", { noteId, ...place }),
    openCanvas: (canvasId) => shellActions.navigateToCanvas?.(canvasId),
    openDrawing: (drawingId) => shellActions.navigateToDrawing?.(drawingId),
    openMissing({ title, ...place }) {
      // Whoever may only read a shared folder wanted to read this one, and can't make it.
      if (ownHandlers.vault?.workspacePolicy.role === "viewer")
        showToast({ message: `“${title}” isn’t in this folder.` });
      else shellActions.newNoteFromShell?.({ defaultType: "note", defaultTitle: title, ...place });
    },
    ...ownHandlers,
  };
  const on = (type: string, open: (detail: unknown) => unknown) =>
    element.addEventListener(
      type,
      (event) => {
        event.stopPropagation();
        open((event as CustomEvent).detail);
      },
      { signal },
    );
  on("wikilinkClick", async (detail) => {
    try {
      await openWikilinkTarget(detail as PressedLink, handlers);
    } catch (error) {
      showToast({ message: `The link could not be opened. ${messageOf(error)}` });
    }
  });
  on("wikilinkReconnect", (link) => reconnectLink(handlers.vault, link as BrokenLink));
  on("tagClick", (tag) => shellActions.navigateToSearch?.(String(tag)));
  return () => listening.abort();
}

/** Finds what a link leads to and calls the one handler that opens it. */
export async function openWikilinkTarget(link: PressedLink, handlers: LinkHandlers): Promise<void> {
  const detail = typeof link === "string" ? { target: link } : link;
  const data = handlers.vault;
  const sourceNoteId = detail.sourceNoteId || handlers.sourceNoteId;
  const source = sourceNoteId ? { sourceNoteId } : {};
  const { noteId: knownId, lineNumber, bookmarkId } = detail;
  if (knownId && (lineNumber !== undefined || bookmarkId)) {
    openItem(data, handlers, knownId, {
      ...(lineNumber !== undefined && { lineNumber }),
      ...(detail.highlightLine && { highlightLine: true }),
      ...(bookmarkId && { bookmarkId }),
    });
    return;
  }
  const parts = parseWikilinkParts(detail.target || detail.raw || "", data);
  const targetSpec = {
    target: parts.target,
    ...((detail.heading || parts.heading) && { heading: detail.heading || parts.heading }),
    ...((detail.blockId || parts.block) && { block: detail.blockId || parts.block }),
  };
  const options = { ...source, targetSpec, ...(knownId && { targetNoteId: knownId }) };
  const found = await data?.resolveWikilinkTarget(targetSpec, options);
  if (found && found.kind !== "lost") {
    openItem(data, handlers, found.noteId, placeOf(found));
    return;
  }
  // The heading or block is gone, but its note is there.
  const noteId = knownId ?? data?.resolveTitle(parts.target, { ...source, targetSpec });
  if (noteId) {
    openItem(data, handlers, noteId, {});
    return;
  }
  const path = data && (await findBoardFile(data, parts.target));
  if (path) {
    openItem(data, handlers, await data.openBoardFile(path), {});
    return;
  }
  // From a Markdown link, which counts from its note's folder.
  const isBesideNote = parts.target.startsWith(".") && (await data?.resolveAssetPath(parts.target, source));
  if (isBesideNote || lookupAssetLink(parts.target, data)?.state === "found" || /\.html?$/i.test(parts.target)) {
    if (handlers.openAsset) handlers.openAsset(parts.target, source);
    else await openAssetTarget(data, parts.target, source);
    return;
  }
  const slash = parts.target.lastIndexOf("/");
  handlers.openMissing?.({
    title: parts.target.slice(slash + 1),
    subdir: parts.target.slice(0, Math.max(slash, 0)),
    isPrivate: isWithheld(data?.getFile(sourceNoteId ?? "") ?? {}),
  });
}

/** A file with a drawing or a canvas that a link names, by its whole path or by its name alone. */
export async function findBoardFile(data: VaultDataLayer, target: string): Promise<string | null> {
  const kind = sidecarKindOf(target);
  if (kind !== "drawing" && kind !== "canvas") return null;
  if (await data.statFile(target)) return target;
  const name = `/${target}`.toLowerCase();
  const isNamed = (path: string) => `/${path}`.toLowerCase().endsWith(name);
  for (const { id } of data.listFilesOfType("drawing")) {
    const path = await data.resolveDrawingPath(id);
    if (isNamed(path)) return path;
  }
  return (await data.listUnclaimedBoardFiles()).find(({ path }) => isNamed(path))?.path ?? null;
}

function placeOf(found: Exclude<LinkTargetResolution, { readonly kind: "lost" }>): NotePlace {
  if (found.kind === "note") return {};
  if (found.kind === "inkBookmark") return { bookmarkId: found.bookmarkId };
  return { lineNumber: found.lineStart, highlightLine: true };
}

function openItem(data: VaultDataLayer | null, handlers: LinkHandlers, id: string, place: NotePlace): void {
  const type = data?.getFile(id)?.type;
  if (type === "canvas" && handlers.openCanvas) handlers.openCanvas(id);
  else if (type === "drawing" && handlers.openDrawing) handlers.openDrawing(id);
  else handlers.openNote?.(id, place);
}
