/*
 * Turns a parsed email into a plan for a note, with its id, fields, Markdown body and the files to
 * save, and writes nothing itself. Pictures held in the markup become attachments first, so that
 * they get paths like the others. Each attachment is then either planned or skipped with a reason,
 * and the map from content ids to paths goes to the Markdown conversion so that the body can show
 * the saved files. The paths contain the note id, which is why the id is computed before them.
 */
import { assetOpenRoute } from "../../../shared/asset-viewer-registry/built-in";
import { fromBase64 } from "../../../shared/base64";
import { isParsedSoon } from "../../../shared/html-embed/parsing-work";
import type { NoteFrontmatter } from "../../note/text/records";
import { EMAIL_ATTACHMENTS_FOLDER } from "../../vault/data-layer/operations/assets";
import { numberedNames } from "../../vault/fs/save-beside";
import { normalizeContentId, referencedContentIds } from "./content-ids";
import { emailNoteId } from "./email-identity";
import { emailBodyToMarkdown, wordsOfEmail } from "./email-markdown";
import { type EmailAttachment, type EmailMessage, formatEmailAddress, MAX_ATTACHMENTS, toAttachment } from "./message";

/** Everything that a message becomes, before anything is written. */
export interface EmailNotePlan {
  readonly noteId: string;
  readonly title: string;
  readonly fields: NoteFrontmatter;
  readonly body: string;
  readonly attachments: readonly PlannedAttachment[];
  /**
   * `reason` is a code such as "too-large"; the words for it are put in only when the body is
   * written.
   */
  readonly skipped: readonly { readonly filename: string; readonly reason: string }[];
}

/**
 * One file to write. `path` is the same string that the body links to, so a file saved elsewhere
 * would break the link.
 */
export interface PlannedAttachment {
  readonly path: string;
  readonly bytes: Uint8Array;
  readonly mimeType: string;
}

/**
 * Both limits are in bytes: 26,214,400 for one file, and twice that for all planned files of a
 * message together.
 */
const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;
const MAX_TOTAL_BYTES = 50 * 1024 * 1024;

/** Files that run, or that bring macros along. */
const BLOCKED_ATTACHMENT_EXTENSIONS = new Set(
  `exe com bat cmd scr pif msi msp dll cpl ps1 psm1 vbs vbe js jse wsf wsh hta jar lnk reg app sh
  docm dotm xlsm xltm xlam pptm potm ppam ppsm`.split(/\s+/),
);

/**
 * Keyed by the codes that `skipReason` returns. A code without an entry here appears in the body
 * as it is.
 */
const SKIP_REASONS: Readonly<Record<string, string>> = {
  "too-large": "too large to save",
  "blocked-type": "blocked file type",
  "embedded-message": "attached email messages are not saved yet",
  "ole-object": "embedded Office objects are not saved",
  missing: "no content in the message",
  unsupported: "could not be read",
};

/**
 * An undefined locale means that of the machine, as does the time zone, so the same message can
 * give different bodies on two machines. Pass `formatDate` where the result has to be fixed.
 */
const defaultFormat = (date: Date) =>
  new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" }).format(date);

export async function planEmailNote(
  received: EmailMessage,
  formatDate: (date: Date) => string = defaultFormat,
): Promise<EmailNotePlan> {
  // Taken from the message as received, so the id doesn't depend on which branch below rewrites
  // it.
  const noteId = await emailNoteId(received);
  const { html } = received;
  // Markup that would take too long to parse is dropped here, and its words become the plain text.
  // Pictures aren't looked for in that branch, since no markup remains to show them.
  const message =
    html === null || isParsedSoon(html)
      ? withWrittenPictures(received)
      : { ...received, html: null, text: wordsOfEmail(received) };
  const title = message.subject || "(no subject)";
  const files = planAttachments(message, `${EMAIL_ATTACHMENTS_FOLDER}/${noteId}`);
  const addresses = {
    from: formatEmailAddress(message.from),
    to: message.to.map(formatEmailAddress).join(", "),
    cc: message.cc.map(formatEmailAddress).join(", "),
  };
  const fields = {
    id: noteId,
    title,
    emailFrom: addresses.from,
    emailTo: addresses.to,
    emailCc: addresses.cc,
    emailDate: message.date ?? "",
    emailMessageId: message.messageId ?? "",
    emailSource: message.format,
  };
  const header = [
    ["From", addresses.from],
    ["To", addresses.to],
    ["Cc", addresses.cc],
    ["Date", message.date ? formatDate(new Date(message.date)) : ""],
  ].flatMap(([label, value]) => (value ? `**${label}:** ${value}` : []));
  const listed = [
    ...files.listed.map((path) => `- [[${path}]]`),
    ...files.skipped.map(({ filename, reason }) => `- ${filename} — not saved (${SKIP_REASONS[reason] ?? reason})`),
  ];
  // Two blanks before a line break keep the header lines apart in Markdown. The empty line above
  // `---` is needed too: without it, the last header line would turn into a heading.
  const body = [
    header.length > 0 && `${header.join("  \n")}\n\n---`,
    emailBodyToMarkdown(message, files.shown),
    listed.length > 0 && `## Attachments\n\n${listed.join("\n")}`,
  ];
  // Empty fields are left out instead of being stored as empty strings, and empty parts of the
  // body go too, so a message without attachments gets no heading for them.
  return {
    noteId,
    title,
    fields: Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== "")),
    body: `${body.filter(Boolean).join("\n\n")}\n`,
    attachments: files.planned,
    skipped: files.skipped,
  };
}

/**
 * The first group keeps `src=` and the opening quote, so `src="data:image/png;base64,…"` becomes
 * `src="cid:written-picture-1"`. The closing quote isn't part of the match and stays where it is.
 */
const WRITTEN_PICTURE = /(\bsrc\s*=\s*["']?)data:(image\/[\w.+-]+);base64,([\w+/=]+)/gi;
/** In characters. Shorter ones are a few points that keep things apart. */
const MIN_PICTURE = 200;

/** Some programs write pictures into the markup itself. They become files like those that come beside it. */
export function withWrittenPictures(message: EmailMessage): EmailMessage {
  const pictures: EmailAttachment[] = [];
  const html = message.html?.replace(WRITTEN_PICTURE, (written, start: string, mimeType: string, data: string) => {
    if (data.length < MIN_PICTURE || pictures.length >= MAX_ATTACHMENTS) return written;
    try {
      // Numbered by the pictures kept so far, so one that is left in place uses up no number.
      const contentId = `written-picture-${pictures.length + 1}`;
      pictures.push(
        toAttachment({ filename: "picture", mimeType, contentId, inline: true, content: fromBase64(data) }, 0),
      );
      return `${start}cid:${contentId}`;
    } catch {
      // The decoding runs before the push, so a failure adds no attachment and the markup stays as
      // written.
      return written;
    }
  });
  // Without pictures the same object comes back; otherwise a copy, with the new ones after the
  // attachments of the message. A picture can only come from a match, so `html` is a string there.
  return pictures.length === 0
    ? message
    : { ...message, html: html!, attachments: [...message.attachments, ...pictures] };
}

/**
 * A planned file is in `shown`, in `listed` or in both: a referenced image is only shown, a
 * referenced PDF is both, and a file that the body doesn't mention is only listed.
 */
function planAttachments({ html, attachments }: EmailMessage, folder: string) {
  const referenced = referencedContentIds(html);
  const names = new Set<string>();
  const planned: PlannedAttachment[] = [];
  const skipped: { filename: string; reason: string }[] = [];
  /** The files that the body shows, by their content ids. */
  const shown = new Map<string, string>();
  const listed: string[] = [];
  let total = 0;
  for (const attachment of attachments) {
    const { filename, content, contentId, mimeType } = attachment;
    const reason = skipReason(attachment, total);
    // An empty file still has a content object, so it is planned with zero bytes and not skipped.
    if (reason || !content) {
      skipped.push({ filename, reason: reason ?? "unsupported" });
      continue;
    }
    // Only planned files count. After two of 20 MiB, one of 15 MiB is skipped, but a later one of
    // 10 MiB still fits.
    total += content.length;
    const path = `${folder}/${uniqueName(filename, names)}`;
    planned.push({ path, bytes: content, mimeType });
    const id = normalizeContentId(contentId ?? "");
    const isReferenced = id !== "" && referenced.has(id);
    if (isReferenced) shown.set(id, path);
    // The body may only have linked to it, and such a link says nothing outside the message.
    if (!isReferenced || assetOpenRoute(path) !== "image") listed.push(path);
  }
  return { planned, skipped, shown, listed };
}

/**
 * The order decides which reason is told: a program of 30 MiB is a blocked type, not too large.
 * Only the last extension counts, in lower case, so "report.pdf.EXE" is blocked.
 */
function skipReason({ filename, content, unavailable }: EmailAttachment, total: number): string | null {
  if (!content) return unavailable ?? "unsupported";
  const extension = /\.([a-z0-9]+)$/i.exec(filename)?.[1]?.toLowerCase() ?? "";
  if (BLOCKED_ATTACHMENT_EXTENSIONS.has(extension)) return "blocked-type";
  const isTooLarge = content.length > MAX_ATTACHMENT_BYTES || total + content.length > MAX_TOTAL_BYTES;
  return isTooLarge ? "too-large" : null;
}

/**
 * `taken` holds names in lower case, because "A.txt" and "a.txt" are one file on systems that
 * ignore case. The returned name keeps its own case.
 */
function uniqueName(filename: string, taken: Set<string>): string {
  for (const name of numberedNames(filename)) {
    if (taken.has(name.toLowerCase())) continue;
    taken.add(name.toLowerCase());
    return name;
  }
  return filename;
}
