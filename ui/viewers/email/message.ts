import { assetExtension } from "../../../shared/asset-viewer-registry/extensions";
import { endingOfType } from "../../../shared/asset-viewer-registry/open-elsewhere";

export type EmailFormat = "eml" | "msg";

/** Never both empty. The name is empty where it only repeats the address. */
export interface EmailAddress {
  readonly name: string;
  readonly address: string;
}

export interface EmailAttachment {
  /** Safe as the name of a file. */
  readonly filename: string;
  readonly mimeType: string;
  readonly contentId: string | null;
  readonly inline: boolean;
  readonly size: number;
  readonly content: Uint8Array<ArrayBuffer> | null;
  /** Why there is no content: "embedded-message", "ole-object", "missing" or "unsupported". */
  readonly unavailable?: string;
}

/** A message, whatever kind of file it came in. */
export interface EmailMessage {
  readonly format: EmailFormat;
  readonly subject: string;
  readonly from: EmailAddress | null;
  readonly to: readonly EmailAddress[];
  readonly cc: readonly EmailAddress[];
  /** In UTC, as "2024-03-05T08:00:00.000Z". */
  readonly date: string | null;
  /** Without its angle brackets. */
  readonly messageId: string | null;
  readonly html: string | null;
  readonly text: string | null;
  readonly attachments: readonly EmailAttachment[];
}

/** What a reader found. Anything may be missing or of another type. */
export interface RawEmail {
  readonly subject?: unknown;
  readonly from?: unknown;
  readonly to?: unknown;
  readonly cc?: unknown;
  readonly date?: unknown;
  readonly messageId?: unknown;
  readonly html?: unknown;
  readonly text?: unknown;
  readonly attachments?: readonly RawAttachment[];
}

export interface RawAttachment {
  readonly filename?: unknown;
  readonly mimeType?: unknown;
  readonly contentId?: unknown;
  readonly inline?: unknown;
  readonly content?: unknown;
  readonly unavailable?: string | undefined;
}

export type EmailErrorCode = "unsupported-format" | "empty" | "too-large" | "invalid-email";

/** Its message is meant for the person. */
export class EmailParseError extends Error {
  override readonly name = "EmailParseError";
  constructor(
    message: string,
    readonly code: EmailErrorCode = "invalid-email",
  ) {
    super(message);
  }
}

const MAX_FILE_BYTES = 50 * 1024 * 1024;
const MAX_ADDRESSES = 250;
export const MAX_ATTACHMENTS = 250;
const MAX_TEXT = 998;
const MAX_SUBJECT = 512;
const MAX_MIME_TYPE = 255;
const MAX_FILE_NAME = 180;
const MAX_KEPT_EXTENSION = 12;

const formatOf = (name: string) => /\.(eml|msg)$/i.exec(name)?.[1]?.toLowerCase() as EmailFormat | undefined;

export const isEmailFile = (name: string): boolean => formatOf(name) !== undefined;

/** Reads a message. The path only tells what kind of file it is. */
export async function parseEmailFile(path: string, content: unknown): Promise<EmailMessage> {
  const format = formatOf(path);
  if (!format) throw new EmailParseError("This is not an email file.", "unsupported-format");
  const bytes = toByteArray(content);
  if (!bytes || bytes.length === 0) throw new EmailParseError("The email file is empty.", "empty");
  if (bytes.length > MAX_FILE_BYTES) throw new EmailParseError("The email file is too large to open.", "too-large");
  if (format === "msg") return (await import("./parse-msg")).parseMsg(bytes);
  return (await import("./parse-eml")).parseEml(bytes);
}

export function buildEmailMessage(format: EmailFormat, raw: RawEmail): EmailMessage {
  return {
    format,
    subject: cleanEmailText(raw.subject, MAX_SUBJECT),
    from: toAddress(raw.from),
    to: toAddresses(raw.to),
    cc: toAddresses(raw.cc),
    date: toDate(raw.date),
    messageId: cleanId(raw.messageId),
    html: bodyOf(raw.html),
    text: bodyOf(raw.text),
    attachments: (raw.attachments ?? []).slice(0, MAX_ATTACHMENTS).map(toAttachment),
  };
}

/** "Ann <ann@example.com>", or whichever part there is. */
export function formatEmailAddress(address: EmailAddress | null | undefined): string {
  if (!address) return "";
  return address.name && address.address ? `${address.name} <${address.address}>` : address.name || address.address;
}

/** A view of bytes in whatever form a reader gives them; null for what holds none. */
export function toByteArray(value: unknown): Uint8Array<ArrayBuffer> | null {
  if (value instanceof Uint8Array) return value as Uint8Array<ArrayBuffer>;
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength);
  return Array.isArray(value) ? Uint8Array.from(value) : null;
}

/** One line without control characters, cut to `limit` characters. */
function cleanEmailText(value: unknown, limit = MAX_TEXT): string {
  if (typeof value !== "string") return "";
  const text = value
    .normalize("NFC")
    .replace(/\p{Cc}+/gu, " ")
    .replace(/\s+/g, " ")
    .trim();
  return text.length <= limit ? text : [...text].slice(0, limit).join("");
}

const cleanId = (value: unknown) =>
  cleanEmailText(value)
    .replace(/^<+|(?<!>)>+$/g, "")
    .trim() || null;

const bodyOf = (value: unknown) => (typeof value === "string" && value.trim() !== "" ? value : null);

function toAddress(value: unknown): EmailAddress | null {
  if (typeof value !== "object" || value === null) return null;
  const given = value as { readonly name?: unknown; readonly address?: unknown };
  const address = cleanEmailText(given.address);
  const name = cleanEmailText(given.name);
  return address || name ? { name: name === address ? "" : name, address } : null;
}

function toAddresses(value: unknown): EmailAddress[] {
  const addresses: EmailAddress[] = [];
  const walk = (entries: unknown) => {
    for (const entry of Array.isArray(entries) ? entries : []) {
      if (addresses.length >= MAX_ADDRESSES) return;
      const group = (entry as { group?: unknown } | null)?.group;
      const address = Array.isArray(group) ? null : toAddress(entry);
      if (address) addresses.push(address);
      else walk(group);
    }
  };
  walk(value);
  return addresses;
}

function toDate(value: unknown): string | null {
  const isText = typeof value === "string" && value.trim() !== "";
  const date = value instanceof Date ? value : isText ? new Date(value) : null;
  return date && !Number.isNaN(date.getTime()) ? date.toISOString() : null;
}

export function toAttachment(raw: RawAttachment, index: number): EmailAttachment {
  const content = toByteArray(raw.content);
  const mimeType = cleanEmailText(raw.mimeType, MAX_MIME_TYPE).toLowerCase() || "application/octet-stream";
  const name = safeAttachmentName(raw.filename, "");
  // A text may be called "README", and is read as what it is.
  const lacksEnding = name === "" || (!mimeType.startsWith("text/") && assetExtension(name) === "");
  const ending = lacksEnding ? (endingOfType(mimeType) ?? endingOfContent(content)) : null;
  return {
    filename: (name || `attachment-${index + 1}`) + (ending ? `.${ending}` : ""),
    mimeType,
    contentId: cleanId(raw.contentId),
    inline: raw.inline === true,
    size: content?.length ?? 0,
    content,
    ...(!content && { unavailable: raw.unavailable ?? "unsupported" }),
  };
}

/** How files begin that mail programs send under no type of their own. */
const BEGINNINGS = [
  ["%PDF-", "pdf"],
  ["\x89PNG", "png"],
  ["\xff\xd8\xff", "jpg"],
  ["GIF8", "gif"],
  ["PK\x03\x04", "zip"],
  ["BEGIN:VCALENDAR", "ics"],
  ["BEGIN:VCARD", "vcf"],
] as const;

/** A saved file is known by its ending alone: without one nothing opens it, and no note shows it. */
function endingOfContent(content: Uint8Array | null): string | null {
  const start = String.fromCharCode(...(content?.subarray(0, 16) ?? []));
  return BEGINNINGS.find(([beginning]) => start.startsWith(beginning))?.[1] ?? null;
}

/** The name without a path, signs that file systems or links refuse, and dots that would hide the file. */
export function safeAttachmentName(value: unknown, fallback: string): string {
  const name = cleanEmailText(value)
    .replace(/^.*[/\\]/s, "")
    .replace(/[:*?"<>|#^[\]]+/g, "_")
    .replace(/^[.\s]+|(?<![.\s])[.\s]+$/g, "");
  if (name === "") return fallback;
  if (name.length <= MAX_FILE_NAME) return name;
  const dot = name.lastIndexOf(".");
  const extension = dot > 0 && name.length - dot <= MAX_KEPT_EXTENSION ? name.slice(dot) : "";
  return name.slice(0, MAX_FILE_NAME - extension.length) + extension;
}
