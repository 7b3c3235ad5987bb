import { isPlainObject } from "../../../shared/json/values";
import {
  type CaptureClassification,
  captureTimeText,
  classifyCaptureUrl,
  cleanTitle,
  defaultCaptureTitle,
} from "./capture-url";

type CaptureFields = Readonly<Record<string, string>>;

/** A note that is still to be made of something from outside. */
export interface CaptureNotePlan {
  readonly title: string;
  readonly fields: CaptureFields;
  readonly body: string;
  readonly sourceUrl: string;
  readonly classification: CaptureClassification;
  readonly subdir: string;
}

export interface VoiceCapturePlan {
  readonly type: "task" | "note";
  readonly title: string;
  readonly fields: CaptureFields;
  readonly body: string;
  /** Absent where the folder for tasks applies. */
  readonly subdir?: string;
}

export interface CaptureOptions {
  readonly now?: Date;
  readonly subdir?: string;
  readonly settings?: { readonly general: { readonly inboxFolder: string } };
}

/** Names requests from outside, so that one that comes again is known. It also serves as a note's id. */
export const REQUEST_ID = /^[A-Za-z0-9][\w-]{7,127}$/;

const LINK = /https?:\/\/[^\s<>"']+/gi;

function linksIn(text: string): { readonly url: string; readonly from: number; readonly to: number }[] {
  return [...text.matchAll(LINK)].map(({ 0: found, index }) => {
    // What ends the sentence doesn't belong to the address; a bracket that opened in it does.
    let url = found.replace(/(?<![.,;:!?])[.,;:!?]+$/, "");
    for (let surplus = url.split(")").length - url.split("(").length; surplus > 0 && url.endsWith(")"); surplus -= 1) {
      url = url.slice(0, -1);
    }
    return { url, from: index, to: index + url.length };
  });
}

/** A shared text without the link that the note names as its source. */
export function removeSourceUrlFromText(text: string, url: string): string {
  const lines = text.trim().split("\n");
  const rests = lines.map((line) => removeLink(line, url));
  if (rests.every((rest, index) => rest === lines[index])) return text.trim();
  const tidy = rests.map((rest) => rest.replace(/\s+/g, " ").trim());
  // Blank lines part paragraphs; a line that held only the link doesn't.
  const kept = tidy.filter((rest, index) => rest !== "" || lines[index]!.trim() === "");
  return kept
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

function removeLink(line: string, url: string): string {
  let rest = line;
  for (const link of linksIn(line).reverse()) {
    const { canonicalUrl } = classifyCaptureUrl(link.url);
    const normal = URL.canParse(link.url) ? new URL(link.url).href : link.url;
    if ([link.url, normal, canonicalUrl].includes(url)) rest = rest.slice(0, link.from) + rest.slice(link.to);
  }
  return rest;
}

export interface SharedContent {
  readonly id?: string;
  readonly text?: string;
  readonly subject?: string;
  readonly title?: string;
  readonly receivedAt?: string;
}

/** Plans the note for a text or a link that another application shares. */
export function buildShareNote(share: SharedContent, options: CaptureOptions = {}): CaptureNotePlan {
  const now = options.now ?? new Date();
  const { text = "", subject = "", title: given = "" } = share;
  const [candidate = ""] = [text, subject, given].flatMap((part) => linksIn(part).map(({ url }) => url));
  const classification = classifyCaptureUrl(candidate);
  const sourceUrl = classification.canonicalUrl || candidate;
  const rest = removeSourceUrlFromText(text, sourceUrl);
  const named = [given, subject].map((part) => cleanTitle(removeSourceUrlFromText(part, sourceUrl))).find(Boolean);
  // A shared text without a link is best known by how it begins.
  const firstLine = sourceUrl ? "" : cleanTitle(rest.split("\n")[0], 80);
  const title = named || firstLine || defaultCaptureTitle(classification, now) || "Shared text";
  const isVideo = classification.site === "youtube";
  const fields = withoutEmpty({
    id: noteIdOf(share),
    title,
    sharedAt: share.receivedAt || now.toISOString(),
    sourceUrl: isVideo ? "" : sourceUrl,
    sourceSite: classification.site,
    video: isVideo ? sourceUrl : "",
  });
  const body = [sourceUrl, rest === title ? "" : rest].filter(Boolean).join("\n\n");
  return { title, fields, body, sourceUrl, classification, subdir: folderFor(options) };
}

export interface VoiceCapture {
  readonly id?: string;
  readonly kind?: string;
  readonly text?: string;
  readonly receivedAt?: string;
}

/** Plans the note or task for what somebody has said. */
export function buildVoiceCaptureNote(capture: VoiceCapture, options: CaptureOptions = {}): VoiceCapturePlan {
  const now = options.now ?? new Date();
  const type = capture.kind === "task" ? "task" : "note";
  const text = (capture.text ?? "").trim();
  const received = new Date(capture.receivedAt ?? "");
  const time = Number.isNaN(received.getTime()) ? now : received;
  const title = (type === "task" && cleanTitle(text, 120)) || `Voice note ${captureTimeText(time)}`;
  const fields = withoutEmpty({
    id: noteIdOf(capture),
    title,
    capturedAt: capture.receivedAt || now.toISOString(),
    captureSource: "voice",
    due: type === "task" ? captureTimeText(time).slice(0, 10) : "",
  });
  const body = type === "task" && text.replace(/\s+/g, " ") === title ? "" : text;
  return { type, title, fields, body, ...(type === "note" && { subdir: folderFor(options) }) };
}

/** A capture that comes again finds its note by this. */
function noteIdOf({ id = "" }: { readonly id?: string }): string {
  return REQUEST_ID.test(id) ? id : "";
}

/** What is known of a link's page, as properties of the note that holds it. */
export function captureSourceFields(
  metadata: unknown,
  url: string,
  { video = false }: { readonly video?: boolean } = {},
): CaptureFields {
  const { canonicalUrl, site, title, author } = isPlainObject(metadata) ? metadata : {};
  const source = cleanTitle(canonicalUrl, 4000) || url;
  return withoutEmpty({
    video: video ? source : "",
    sourceUrl: video ? "" : source,
    sourceSite: cleanTitle(site),
    sourceTitle: cleanTitle(title),
    sourceAuthor: cleanTitle(author),
  });
}

export function withoutEmpty(fields: CaptureFields): CaptureFields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== ""));
}

function folderFor({ subdir, settings }: CaptureOptions): string {
  return subdir ?? settings?.general.inboxFolder ?? "";
}
