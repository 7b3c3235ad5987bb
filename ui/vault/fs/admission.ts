import { decodeNoteText, decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import type { NoteFrontmatter } from "../../note/text/records";
import { isLockedNoteHeader } from "../../records/locked-notes/locked-note-file";
import { classifyVaultPath, extensionOf } from "./classification";

const DEFAULT_MAX_ASSET_BYTES = 100 * 1024 * 1024;

export type NoteAdmission =
  | { readonly ok: true }
  | { readonly ok: false; readonly code: "private-note" | "note-identity-changed" | "malformed-note" };

export type AssetAdmission =
  | { readonly ok: true; readonly mime: string }
  | { readonly ok: false; readonly code: "invalid-path" | "oversized" | "unsupported-type" }
  | { readonly ok: false; readonly code: "mime-mismatch"; readonly mime: string };

/** Whether a note says that nobody else may see it. A locked one does, but any program can take that line out. */
export function isPrivateHeader(data: NoteFrontmatter): boolean {
  return data.private === true || isLockedNoteHeader(data);
}

/** Whether a note's bytes may be shared, or taken in from a share. */
export function checkNoteAdmission(bytes: Uint8Array, expectedNoteId?: string): NoteAdmission {
  try {
    const { data } = parseFrontmatter(decodeNoteText(bytes));
    if (isPrivateHeader(data)) return { ok: false, code: "private-note" };
    if (decodeUtf8(bytes) === null) return { ok: false, code: "malformed-note" };
    if (expectedNoteId !== undefined && data.id !== expectedNoteId) return { ok: false, code: "note-identity-changed" };
    return { ok: true };
  } catch {
    return { ok: false, code: "malformed-note" };
  }
}

/**
 * Whether a file that is no note is a private or locked one all the same: somebody may have copied it, or moved it to a name
 * with another ending. What a program's JSON calls private is something else.
 */
export function isPrivateText(bytes: Uint8Array): boolean {
  if (!/^(?:---|\+\+\+)/.test(decodeNoteText(bytes.subarray(0, 16)))) return false;
  const admission = checkNoteAdmission(bytes.subarray(0, SEEN_BYTES));
  return !admission.ok && admission.code === "private-note";
}

/** Whether an asset may be shared or taken in: by its path and size, and by its content when that is given. */
export function checkAssetAdmission(
  path: string,
  content: number | Uint8Array,
  maxBytes = DEFAULT_MAX_ASSET_BYTES,
): AssetAdmission {
  if (classifyVaultPath(path).category !== "ordinary-asset") return { ok: false, code: "invalid-path" };
  const size = typeof content === "number" ? content : content.byteLength;
  if (!Number.isSafeInteger(size) || size < 0 || size > maxBytes) return { ok: false, code: "oversized" };
  const type = ASSET_TYPES.get(extensionOf(path));
  if (!type) return { ok: false, code: "unsupported-type" };
  const [mime, hasSignature] = type;
  if (typeof content !== "number" && !hasSignature(content)) return { ok: false, code: "mime-mismatch", mime };
  return { ok: true, mime };
}

/** The media type that the extension of an asset stands for, or null for one that isn't admitted. */
export function assetMimeTypeForPath(path: string): string | null {
  return ASSET_TYPES.get(extensionOf(path))?.[0] ?? null;
}

type Signature = (bytes: Uint8Array) => boolean;

/** Whether the bytes hold `expected`, a text or byte values, at an offset. */
function holds(bytes: Uint8Array, offset: number, expected: string | readonly number[]): boolean {
  const values = typeof expected === "string" ? [...expected].map((character) => character.charCodeAt(0)) : expected;
  return values.every((value, index) => bytes[offset + index] === value);
}

const startsWith =
  (...beginnings: (string | readonly number[])[]): Signature =>
  (bytes) =>
    beginnings.some((beginning) => holds(bytes, 0, beginning));

const riff =
  (form: string): Signature =>
  (bytes) =>
    holds(bytes, 0, "RIFF") && holds(bytes, 8, form);

const isMp3: Signature = (bytes) => holds(bytes, 0, "ID3") || (bytes[0] === 0xff && (bytes[1]! & 0xe0) === 0xe0);
const isMatroska = startsWith([0x1a, 0x45, 0xdf, 0xa3]);
const isMp4: Signature = (bytes) => holds(bytes, 4, "ftyp");
const branded =
  (...brands: string[]): Signature =>
  (bytes) =>
    isMp4(bytes) && brands.some((brand) => holds(bytes, 8, brand));
const isHeic = branded("heic", "heix", "heim", "heis", "hevc", "hevx", "mif1", "msf1");
/** Films of older cameras begin with their parts. */
const isMov: Signature = (bytes) =>
  isMp4(bytes) || ["moov", "mdat", "wide", "free", "skip", "pnot"].some((part) => holds(bytes, 4, part));

const isZip = startsWith("PK\x03\x04", "PK\x05\x06", "PK\x07\x08");
/** An archive that begins with what it is. */
const typedZip =
  (mime: string): Signature =>
  (bytes) =>
    isZip(bytes) && holds(bytes, 30, `mimetype${mime}`);

/** By so much, any file shows what it is. A window would stand still while a long one is read as a whole. */
const SEEN_BYTES = 4 * 1024 * 1024;

/** An office document is an archive whose list of contents names the folder of its kind. */
const office =
  (folder: string): Signature =>
  (bytes) => {
    if (!isZip(bytes)) return false;
    const text = new TextDecoder().decode(bytes.subarray(0, SEEN_BYTES));
    return text.includes("[Content_Types].xml") && text.includes(folder);
  };

/**
 * In any encoding: tables often come in that of the system on which they were written. Zeros tell of something else, or of a
 * file that another program has yet to write.
 */
const isText: Signature = (bytes) => {
  const seen = bytes.subarray(0, SEEN_BYTES);
  return !seen.includes(0) || startsWith([0xff, 0xfe], [0xfe, 0xff])(seen);
};

/** Throws for what is no UTF-8. A letter may be cut at the end of what is seen. */
function textOf(bytes: Uint8Array): string {
  const decoder = new TextDecoder("utf-8", { fatal: true });
  return decoder.decode(bytes.subarray(0, SEEN_BYTES), { stream: bytes.length > SEEN_BYTES });
}

/** Windows take out of a drawing what could do harm, and have to read it as they show it. */
const isDrawing: Signature = (bytes) => {
  try {
    return !textOf(bytes).includes("\0");
  } catch {
    return false;
  }
};

const isJson: Signature = (bytes) => {
  if (bytes.length > SEEN_BYTES) return isText(bytes);
  try {
    JSON.parse(textOf(bytes));
    return true;
  } catch {
    return false;
  }
};

const isJpeg = startsWith([0xff, 0xd8, 0xff]);
const isTiff = startsWith("II*\0", "MM\0*");
/** Programs save pictures of one kind under the names of another. Whatever shows them goes by their content. */
const PICTURES: readonly Signature[] = [
  startsWith([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
  isJpeg,
  startsWith("GIF87a", "GIF89a"),
  riff("WEBP"),
  startsWith("BM"),
  branded("avif", "avis", "mif1"),
  isHeic,
  isTiff,
];
const isPicture: Signature = (bytes) => PICTURES.some((isOfKind) => isOfKind(bytes));
const OFFICE_MIME = "application/vnd.openxmlformats-officedocument";
const ODF_MIME = "application/vnd.oasis.opendocument";

const ASSET_TYPES = new Map<string, readonly [mime: string, hasSignature: Signature]>([
  ["png", ["image/png", isPicture]],
  ["jpg", ["image/jpeg", isPicture]],
  ["jpeg", ["image/jpeg", isPicture]],
  ["gif", ["image/gif", isPicture]],
  ["webp", ["image/webp", isPicture]],
  ["bmp", ["image/bmp", isPicture]],
  ["avif", ["image/avif", isPicture]],
  ["heic", ["image/heic", isPicture]],
  ["heif", ["image/heif", isPicture]],
  ["tif", ["image/tiff", isPicture]],
  ["tiff", ["image/tiff", isPicture]],
  ["svg", ["image/svg+xml", isDrawing]],
  ["pdf", ["application/pdf", startsWith("%PDF-")]],
  ["mp3", ["audio/mpeg", isMp3]],
  ["wav", ["audio/wav", riff("WAVE")]],
  ["ogg", ["audio/ogg", startsWith("OggS")]],
  ["opus", ["audio/ogg", startsWith("OggS")]],
  ["flac", ["audio/flac", startsWith("fLaC", "ID3")]],
  ["m4a", ["audio/mp4", isMp4]],
  ["aac", ["audio/aac", startsWith([0xff, 0xf1], [0xff, 0xf9], "ID3")]],
  ["mp4", ["video/mp4", isMp4]],
  ["m4v", ["video/mp4", isMp4]],
  ["mov", ["video/quicktime", isMov]],
  ["webm", ["video/webm", isMatroska]],
  ["mkv", ["video/x-matroska", isMatroska]],
  ["docx", [`${OFFICE_MIME}.wordprocessingml.document`, office("word/")]],
  ["xlsx", [`${OFFICE_MIME}.spreadsheetml.sheet`, office("xl/")]],
  ["pptx", [`${OFFICE_MIME}.presentationml.presentation`, office("ppt/")]],
  ["odt", [`${ODF_MIME}.text`, typedZip(`${ODF_MIME}.text`)]],
  ["ods", [`${ODF_MIME}.spreadsheet`, typedZip(`${ODF_MIME}.spreadsheet`)]],
  ["odp", [`${ODF_MIME}.presentation`, typedZip(`${ODF_MIME}.presentation`)]],
  ["rtf", ["application/rtf", startsWith("{\\rtf")]],
  ["epub", ["application/epub+zip", typedZip("application/epub+zip")]],
  ["zip", ["application/zip", isZip]],
  ["html", ["text/html", isText]],
  ["htm", ["text/html", isText]],
  ["eml", ["message/rfc822", isText]],
  ["json", ["application/json", isJson]],
  ["txt", ["text/plain", isText]],
  ["log", ["text/plain", isText]],
  ["csv", ["text/csv", isText]],
  ["tsv", ["text/tab-separated-values", isText]],
  ["xml", ["application/xml", isText]],
  ["yaml", ["application/yaml", isText]],
  ["yml", ["application/yaml", isText]],
  ["ics", ["text/calendar", isText]],
  ["vcf", ["text/vcard", isText]],
  ["vtt", ["text/vtt", isText]],
  ["srt", ["application/x-subrip", isText]],
  ["bib", ["application/x-bibtex", isText]],
]);
