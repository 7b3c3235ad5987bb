import { exactly, isText, oneOf } from "../../../shared/account/checks";
import { validateVaultRelativePath } from "../../../shared/fs/paths";
import { compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { isCardLink } from "../../records/drawing/card-elements";
import { DRAWING_CARD_LINK_PREFIX } from "../../records/drawing/constants";
import { IMAGE_WIDGET } from "../../records/editor/constants";
import { INK_LIMITS } from "../../records/ink/constants";
import { inkEncodedSize, parseInkDocument } from "../../records/ink/ink-document";
import { inkSheetId, isInkSidecarPath } from "../../records/ink/note-paths";
import { validateInkSheet } from "../../records/ink/validate";
import { pathOfFileKey } from "../index/path-rules";
import { classifyVaultPath, type SidecarKind, sidecarKindOf } from "./classification";
import { safeSharedUrl } from "./safe-shared-url";

/** What a file beside a note may lead to, on its way into a shared folder or out of it. */
export interface SidecarScope {
  readonly accessibleNoteIds: { has(noteId: string): boolean };
  /** Whether nobody here has the note, as after its deletion. A card that is left of it leads nowhere. */
  isMissingNote?(noteId: string): boolean;
  /** The note whose sheet of handwriting this has to be. */
  readonly expectedOwnerNoteId?: string;
  /** Without this, no other file may be named. */
  isApprovedAssetPath?(path: string): boolean;
}

export type SidecarProblem =
  | "malformed"
  | "out-of-scope-target"
  | "unsafe-asset"
  | "unsafe-url"
  /** It remembers words of a note that isn't shared. */
  | "unsafe-cache";

interface SidecarFindings {
  readonly kind: SidecarKind | null;
  /** What it names, as far as it was read. */
  readonly targetNoteIds: readonly string[];
  readonly attachmentPaths: readonly string[];
}

export type SidecarValidationResult =
  | (SidecarFindings & { readonly ok: true; readonly value: unknown })
  | (SidecarFindings & { readonly ok: false; readonly code: SidecarProblem });

/** Reads the bytes of a file beside a note, and checks what it holds. Never throws. */
export function validateSidecarBytes(
  input: SidecarScope & { readonly path: string; readonly bytes: Uint8Array },
): SidecarValidationResult {
  const { path, bytes } = input;
  const kind = sidecarKindOf(path);
  try {
    const value = kind === "ink" ? parseInkDocument(bytes) : JSON.parse(decodeUtf8(bytes) ?? "");
    return validateSidecarValue({ ...input, value });
  } catch {
    return refused(kind, "malformed");
  }
}

export function validateSidecarValue(
  input: SidecarScope & { readonly path: string; readonly value: unknown },
): SidecarValidationResult {
  const place = classifyVaultPath(input.path);
  const kind = place.category === "note-sidecar" ? place.sidecarKind : null;
  const { value } = input;
  if (kind === "ink") {
    const sheet = readOwnSheet(input);
    return sheet
      ? { ok: true, kind, targetNoteIds: [], attachmentPaths: [], value: sheet }
      : refused(kind, "malformed");
  }
  if (kind === null || !checkSidecarShape(kind, value)) return refused(kind, "malformed");
  if (kind === "drawing" && (value as { elements?: readonly unknown[] }).elements?.some(hasBrokenCardLink)) {
    return refused(kind, "malformed");
  }
  const search = new SidecarSearch(kind, input);
  const code = search.run(value);
  const findings = {
    kind,
    targetNoteIds: [...search.noteIds].sort(compareText),
    attachmentPaths: [...search.assets].sort(compareText),
  };
  return code ? { ok: false, code, ...findings } : { ok: true, value, ...findings };
}

function refused(kind: SidecarKind | null, code: SidecarProblem): SidecarValidationResult {
  return { ok: false, kind, code, targetNoteIds: [], attachmentPaths: [] };
}

function readOwnSheet({
  path,
  value,
  expectedOwnerNoteId: owner,
  accessibleNoteIds,
}: SidecarScope & { readonly path: string; readonly value: unknown }): unknown {
  if (!isInkSidecarPath(path) || owner === undefined || !accessibleNoteIds.has(owner)) return null;
  try {
    const sheet = validateInkSheet(value);
    return sheet.id === inkSheetId(owner) && inkEncodedSize(sheet) <= INK_LIMITS.bytes ? sheet : null;
  } catch {
    return null;
  }
}

const isLinksSidecar = exactly<{ version: 1; noteId: string; bindings: object }>({
  version: oneOf(1),
  noteId: isText,
  bindings: isPlainObject,
});

/**
 * Whether a parsed value has the members of its kind. Other programs leave out what is empty: what opens here as a canvas or a
 * drawing is one.
 */
function checkSidecarShape(kind: Exclude<SidecarKind, "ink">, value: unknown): boolean {
  if (!isPlainObject(value)) return false;
  switch (kind) {
    case "canvas":
      return isListOrMissing(value["nodes"]) && isListOrMissing(value["edges"]);
    case "blocks":
      return isPlainObject(value["blocks"]);
    case "outline":
      return isOutlineSidecarShape(value);
    case "links":
      return isLinksSidecar(value);
    case "drawing":
      return isListOrMissing(value["elements"]);
  }
}

function isListOrMissing(value: unknown): value is readonly unknown[] | undefined {
  return value === undefined || Array.isArray(value);
}

function isOutlineSidecarShape({ rootChildren, nodes, placements }: PlainObject): boolean {
  if (!Array.isArray(rootChildren) || !isPlainObject(nodes) || !isPlainObject(placements)) return false;
  const arePlaced = (children: readonly unknown[]) =>
    children.every((child) => isText(child) && Object.hasOwn(placements, child));
  return (
    arePlaced(rootChildren) &&
    Object.values(placements).every((placement) => {
      if (!isPlainObject(placement)) return false;
      const { nodeId, children } = placement;
      const isNode = isText(nodeId) && Object.hasOwn(nodes, nodeId);
      return isNode && (children === undefined || (Array.isArray(children) && arePlaced(children)));
    })
  );
}

function hasBrokenCardLink(element: unknown): boolean {
  const link = isPlainObject(element) ? element["link"] : null;
  return isText(link) && link.startsWith(DRAWING_CARD_LINK_PREFIX) && !isCardLink(link);
}

const ADDRESS_MEMBERS = new Set(["url", "href", "link"]);
/** What a card remembers of the text that it shows, for the time when that can't be found. */
const CACHE_MEMBERS = new Set(["lastknowntext"]);
const PICTURE = /^data:image\/(?:png|jpeg|gif|webp|bmp|avif);base64,[A-Za-z0-9+/]+={0,2}$/;

/** A value on the list of what is still to be looked at, with the member that holds it. */
interface Pending {
  readonly value: unknown;
  readonly name?: string;
  readonly mayCache?: boolean;
}

/** Looks through a document for all that it leads to, up to the first thing that it must not hold. */
class SidecarSearch {
  readonly noteIds = new Set<string>();
  readonly assets = new Set<string>();

  constructor(
    private readonly kind: SidecarKind,
    private readonly scope: SidecarScope,
  ) {}

  /** Without recursion: strangers nest as deep as they like. */
  run(document: unknown): SidecarProblem | null {
    const seen = new Set<object>();
    const pending: Pending[] = [{ value: document }];
    for (let next = pending.pop(); next; next = pending.pop()) {
      const { value } = next;
      const problem = this.checkMember(next);
      if (problem) return problem;
      if (typeof value !== "object" || value === null || seen.has(value)) continue;
      seen.add(value);
      if (Array.isArray(value)) {
        for (let index = value.length - 1; index >= 0; index -= 1) pending.push({ value: value[index] });
        continue;
      }
      const node = value as PlainObject;
      const targets = sidecarNodeTargetIds(node);
      for (const id of targets) this.noteIds.add(id);
      const { accessibleNoteIds } = this.scope;
      const others = targets.filter((id) => !accessibleNoteIds.has(id));
      // A file without an id goes by its path, which would tell its name.
      const isSound = others.every((id) => pathOfFileKey(id) === null && this.scope.isMissingNote?.(id));
      const found = isSound ? this.checkNode(node) : "out-of-scope-target";
      if (found) return found;
      // Words of a deleted note may have been private.
      const mayCache = targets.length > 0 && others.length === 0;
      for (const [name, member] of Object.entries(node).reverse()) pending.push({ value: member, name, mayCache });
    }
    return null;
  }

  private checkNode(node: PlainObject): SidecarProblem | null {
    const { target, type, props } = node;
    if (isPlainObject(target)) {
      const { kind, path, url } = target;
      if (kind === "asset" && isText(path) && !this.admitsAsset(path)) return "unsafe-asset";
      if (kind === "url" && !(isText(url) && safeSharedUrl(url))) return "unsafe-url";
    }
    const isPicture = type === IMAGE_WIDGET && isPlainObject(props);
    return isPicture && !this.admitsAsset(props["path"]) ? "unsafe-asset" : null;
  }

  private checkMember({ name, value, mayCache }: Pending): SidecarProblem | null {
    if (name === undefined || !isText(value) || value === "") return null;
    const lower = name.toLowerCase();
    if (CACHE_MEMBERS.has(lower) && value.trim() !== "" && !mayCache) return "unsafe-cache";
    if (this.kind === "drawing") {
      if (lower === "dataurl" && !PICTURE.test(value)) return "unsafe-asset";
      // People write a site without its scheme, or just a word: that leads to the web or nowhere.
      if (lower === "link" && (isCardLink(value) || !value.includes(":"))) return null;
    }
    return ADDRESS_MEMBERS.has(lower) && !safeSharedUrl(value) ? "unsafe-url" : null;
  }

  private admitsAsset(path: unknown): boolean {
    if (!isText(path)) return false;
    this.assets.add(path);
    return validateVaultRelativePath(path) !== null && (this.scope.isApprovedAssetPath?.(path) ?? false);
  }
}

/** The notes that a node of a canvas, a drawing or an outline names. */
export function sidecarNodeTargetIds(node: PlainObject): readonly string[] {
  const target = node["target"];
  const ids: unknown[] = [node["noteId"]];
  if (isPlainObject(target) && ["meta", "note", "block"].includes(String(target["kind"]))) {
    ids.unshift(target["id"]);
    if (target["kind"] === "block") ids.unshift(target["noteId"]);
  }
  return ids.flatMap((id) => (isText(id) && id.trim() !== "" ? [id.trim()] : []));
}
