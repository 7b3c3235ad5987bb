/*
 * Turns a type name, a note's record or a file into the label, colour and icon markup that the
 * interface shows. Type names are resolved against the definitions in the options or through a
 * registry, and the result is flattened into a frozen look. Items first have to be sorted: those
 * that name a custom type take that type's look, while the rest are matched by kind and then by
 * file extension against two fixed tables. In both cases an item's own icon goes before that of
 * its type, and the chosen reference is drawn only at the end.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { normalizeHexColor } from "../properties/color";
import { recordFrom } from "../properties/plain-data";
import { BUILT_IN_NOTE_TYPES, DEFAULT_TYPE_COLOR, DEFAULT_TYPE_ICON, isBuiltinNoteType } from "./builtins";
import { parseIconReference } from "./icon-reference";
import { isIconName, renderIconRef } from "./icons";
import type { ResolvedNoteType } from "./note-type";
import type { NoteTypeContext, NoteTypeRegistry } from "./registry-contract";
import { resolveNoteType } from "./resolve";
import { getNoteTypeRegistry, isNoteTypeContext } from "./shared-registry";

/** How a note type looks wherever it is named. */
export interface NoteTypePresentation {
  readonly name: string;
  readonly declaredType: string;
  readonly label: string;
  readonly icon: string;
  readonly color: string;
  readonly builtin: boolean;
  readonly custom: boolean;
  readonly unknown: boolean;
  readonly known: boolean;
  readonly behavioralType: string;
}

/** How a note or another file of the vault looks in tabs, lists and search results. */
export interface ItemTypePresentation {
  readonly type: string;
  readonly label: string;
  /**
   * A normalised hex colour, "#ABC" becoming "#aabbcc"; null for anything else, and the icon then
   * takes the colour of the text around it.
   */
  readonly color: string | null;
  /** Markup, safe to insert as it is. */
  readonly icon: string;
  /**
   * The reference that `icon` was drawn from, such as "lucide:star" or "note".
   */
  readonly iconType: string;
  readonly builtin: boolean;
  readonly custom: boolean;
  readonly unknown: boolean;
  readonly behavioralType: string;
}

export interface TypePresentationOptions extends NoteTypeContext {
  /**
   * Asked only when the options are no type context themselves; without it the shared registry
   * answers.
   */
  readonly registry?: Pick<NoteTypeRegistry, "resolve">;
}

export interface ItemPresentationOptions extends TypePresentationOptions {
  /**
   * Replaces the item's type and also keeps a custom type in its record from being used.
   */
  readonly typeOverride?: string;
  /**
   * Goes before the names in the item once it is treated as a custom type, but doesn't bring that
   * about by itself.
   */
  readonly declaredType?: string;
  /**
   * A look worked out beforehand, which spares the lookup for items of a custom type.
   */
  readonly noteTypePresentation?: NoteTypePresentation;
}

/** What a presentation reads of a note's record or of a file. */
export interface PresentableItem {
  readonly type?: unknown;
  readonly filename?: unknown;
  readonly name?: unknown;
  readonly path?: unknown;
  readonly icon?: unknown;
  readonly custom?: Readonly<Record<string, unknown>> | null;
}

export function presentationFromResolved(name: string, resolved: ResolvedNoteType): NoteTypePresentation {
  const { builtin, custom, unknown } = resolved;
  // An unknown type is neither, so it gets the default icon and colour whatever the resolved type
  // carries.
  const own = builtin || custom;
  return Object.freeze({
    name,
    declaredType: name,
    label: unknown ? name : resolved.label || name,
    icon: (own && resolved.icon) || (builtin ? name : DEFAULT_TYPE_ICON),
    color: (own && resolved.color) || DEFAULT_TYPE_COLOR,
    builtin,
    custom,
    unknown,
    known: !unknown,
    behavioralType: resolved.behavioralType || (builtin ? name : "note"),
  });
}

export function noteTypePresentation(name = "note", options: TypePresentationOptions = {}): NoteTypePresentation {
  // The default parameter covers only undefined; an empty name has to become "note" here.
  const type = name || "note";
  if (isNoteTypeContext(options)) return presentationFromResolved(type, resolveNoteType(type, options));
  const registry = options.registry ?? getNoteTypeRegistry();
  return presentationFromResolved(type, registry.resolve(type));
}

/** A note of a custom type. Its own icon wins over its type's. */
export function customTypePresentation(
  item: PresentableItem,
  type: string,
  size = 14,
  options: ItemPresentationOptions = {},
): ItemTypePresentation {
  const look = options.noteTypePresentation ?? noteTypePresentation(type, options);
  // Icons that name nothing are passed over, so a bad icon on the note still leaves that of its
  // type.
  const iconType = firstIcon(item.icon, item.custom?.["icon"], look.icon) ?? "note";
  const color = normalizeHexColor(look.color);
  return Object.freeze({
    type,
    label: look.label || type,
    color,
    icon: renderIconRef(iconType, size, color),
    iconType,
    builtin: look.builtin === true,
    custom: look.custom === true,
    unknown: look.unknown === true,
    behavioralType: look.behavioralType || "note",
  });
}

/** Any item of the vault: a note's record, a file, or the bare name of a type. */
export function itemTypePresentation(
  given: PresentableItem | string | null | undefined,
  size = 14,
  options: ItemPresentationOptions = {},
): ItemTypePresentation {
  const item: PresentableItem = typeof given === "object" && given !== null ? given : { type: given };
  // Lowercased to match the keys of the table of kinds. Values that aren't text count as empty, so
  // null ends up as the plain asset.
  const kind = (textOf(options.typeOverride) || textOf(item.type)).toLowerCase();
  const extension = extensionOf(textOf(item.filename) || textOf(item.name) || textOf(item.path));
  const customType = textOf(item.custom?.["type"]);
  const declared = options.declaredType || customType || kind;
  // A type such as "book" is in neither table, so on a Markdown file or without a file name it is
  // taken for a custom type. With a known extension such as pdf the file's kind wins instead.
  const namesNoFileKind = kind !== "" && !KINDS[kind] && EXTENSIONS[extension] === undefined;
  if (!options.typeOverride && declared && (customType || (namesNoFileKind && isNoteFile(extension)))) {
    return customTypePresentation(item, declared, size, options);
  }

  // The named kind goes first, then the extension. If both fail, an item without a type is an
  // asset, and one with a type nobody knows is unknown.
  const entry =
    KINDS[kind] ?? KINDS[EXTENSIONS[extension] ?? ""] ?? (kind === "" ? KINDS["asset"]! : KINDS["unknown"]!);
  // A file without a type can still lead to a built-in note type through its extension, and then
  // shares that type's icon and colour, overrides included.
  const builtinType = [kind, entry.type].find(isBuiltinNoteType);
  const look = builtinType === undefined ? null : noteTypePresentation(builtinType, options);
  const iconType = firstIcon(item.icon, item.custom?.["icon"], look?.icon, entry.icon) ?? entry.type;
  const color = normalizeHexColor(look?.color);
  // `builtin` tells whether the kind was given by name: the type "pdf" yields true, a bare
  // Scan.PDF false.
  return Object.freeze({
    type: entry.type,
    label: entry.label,
    color,
    icon: renderIconRef(iconType, size, color),
    iconType,
    builtin: KINDS[kind] !== undefined,
    custom: false,
    unknown: entry === KINDS["unknown"],
    behavioralType: entry.type,
  });
}

interface ItemKind {
  readonly type: string;
  readonly label: string;
  readonly icon: string;
}

/** Note types first, then what other files are. */
const KINDS: Readonly<Record<string, ItemKind>> = recordFrom(
  [
    ...BUILT_IN_NOTE_TYPES.map(({ type, label }) => [type, label] as const),
    ["asset", "File"] as const,
    ["unknown", "Unknown"] as const,
    ["folder", "Folder"] as const,
    ["pdf", "PDF"] as const,
    ["image", "Image"] as const,
    ["video", "Video"] as const,
    ["audio", "Audio"] as const,
    ["transcript", "Transcript"] as const,
    ["document", "Document"] as const,
    ["spreadsheet", "Spreadsheet"] as const,
    ["presentation", "Presentation"] as const,
    ["archive", "Archive"] as const,
    ["web", "Web page"] as const,
    ["code", "Code"] as const,
  ].map(([type, label]) => [type, { type, label, icon: type }]),
);

/**
 * Turned round from kind to extensions into extension to kind, so "png" leads to "image".
 * Extensions must be lowercase, as they are looked up that way, and each kind needs an entry in
 * KINDS or its files fall through to the fallback.
 */
const EXTENSIONS: Readonly<Record<string, string>> = recordFrom(
  Object.entries({
    pdf: "pdf",
    image: "png jpg jpeg gif webp avif bmp svg ico heic heif tif tiff",
    video: "mp4 m4v webm mov mkv avi ogv",
    audio: "mp3 m4a wav ogg oga opus flac aac weba",
    transcript: "srt vtt",
    document: "txt text log rtf doc docx docm dot dotx dotm odt pages epub",
    spreadsheet: "csv tsv xls xlsx xlsm xlsb xlt xltx xltm ods numbers",
    presentation: "ppt pptx pptm pps ppsx pot potx odp key",
    archive: "zip gz tar tgz 7z rar",
    web: "html htm mhtml",
    code: "json jsonl yaml yml toml ini cfg conf xml css js mjs cjs ts tsx jsx py rb go rs java c h cpp cs sh sql mmd mermaid",
    email: "eml msg",
    event: "ics",
    drawing: "excalidraw",
    canvas: "canvas.json",
  }).flatMap(([kind, extensions]) => extensions.split(" ").map((extension) => [extension, kind] as const)),
);

/** The first value that names an icon there is. */
function firstIcon(...candidates: unknown[]): string | null {
  for (const candidate of candidates) {
    const icon = parseIconReference(candidate);
    // Emoji and icon set references pass on their form alone, as drawings of the set may load
    // later. A builtin name must have a drawing, which rules out leftovers such as "constructor".
    if (icon && (icon.kind !== "builtin" || isIconName(icon.name))) return icon.ref;
  }
  return null;
}

function extensionOf(path: string): string {
  // The double extension is matched as a whole: "plan.canvas.json" gives "canvas.json" and so a
  // canvas, while "data.json" gives "json" and so code.
  return /\.(canvas\.json|[a-z0-9]+)$/.exec(fileNameOf(path).toLowerCase())?.[1] ?? "";
}

/** Notes are Markdown files; an item without a file name stands for its type. */
function isNoteFile(extension: string): boolean {
  return extension === "" || extension === "md" || extension === "markdown";
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
