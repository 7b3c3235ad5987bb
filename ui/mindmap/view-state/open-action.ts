import { messageOf } from "../../../shared/error-message";
import { type NotePlace, openWikilinkTarget } from "../../editor/kit/interactions/follow-links";
import { parseWikilinkParts } from "../../editor/kit/preview/wikilinks";
import { showToast } from "../../kit/toast";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { MindmapLayoutNode } from "../contracts/layout";

/** What a map asks its host to open. */
export interface MindmapOpenTarget {
  readonly kind: "meta";
  readonly id: string;
  readonly lineNumber?: number;
  readonly highlightLine?: boolean;
  /** Shows the heading's section alone. */
  readonly zoomLine?: true;
}

export interface MindmapOpenOptions {
  readonly sourceNoteId?: string;
  readonly vault: VaultDataLayer;
  readonly open?: (target: MindmapOpenTarget) => void;
  /** `open` unless given. */
  readonly openDrawing?: (target: MindmapOpenTarget) => void;
}

/** The blocks that may consist of an embedded drawing. */
const EMBEDDING_KINDS: readonly string[] = ["excalidraw", "image", "widget", "paragraph"];

/** The drawing that a block of text consists of, or an empty text. */
export function resolveEmbeddedDrawing(
  node: MindmapLayoutNode,
  { sourceNoteId, vault }: Pick<MindmapOpenOptions, "sourceNoteId" | "vault">,
): string {
  if (node.kind !== "block" || !EMBEDDING_KINDS.includes(node.previewKind)) return "";
  const inner = onlyWikilink(node.previewSourceText);
  if (!inner) return "";
  try {
    const { target } = parseWikilinkParts(inner, vault);
    const id = target && vault.resolveTitle(target, sourceNoteId ? { sourceNoteId } : {});
    return id && vault.getFile(id)?.type === "drawing" ? id : "";
  } catch {
    return "";
  }
}

/**
 * Opens the drawing or the link that a node consists of. False when it is neither: then the caller opens the node's
 * own line in the note.
 */
export function resolveMindmapOpenAction(node: MindmapLayoutNode, options: MindmapOpenOptions): boolean {
  const { sourceNoteId, vault, open, openDrawing = open } = options;
  const drawing = resolveEmbeddedDrawing(node, options);
  if (drawing && openDrawing) {
    openDrawing({ kind: "meta", id: drawing });
    return true;
  }
  const target = onlyWikilink(node.kind === "block" ? node.previewText : node.label);
  if (!target || !open) return false;
  const leadsToHeading = /#[^^]+$/.test(target.split("|", 1)[0]!);
  openWikilinkTarget(target, {
    vault,
    ...(sourceNoteId && { sourceNoteId }),
    openNote: (id, { lineNumber, highlightLine }: NotePlace) =>
      open({
        kind: "meta",
        id,
        ...(lineNumber !== undefined && {
          lineNumber,
          highlightLine: highlightLine === true,
          ...(leadsToHeading && { zoomLine: true }),
        }),
      }),
    openCanvas: (id) => open({ kind: "meta", id }),
    openDrawing: (id) => open({ kind: "meta", id }),
  }).catch((error: unknown) => showToast({ message: `The link could not be opened. ${messageOf(error)}` }));
  return true;
}

/** What stands between the brackets of a text that is one link and nothing else. */
function onlyWikilink(text: string): string {
  return /^!?\[\[([^\]]+)\]\]$/.exec(text.trim())?.[1] ?? "";
}
