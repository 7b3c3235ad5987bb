import { VIDEO_PLATFORM_ORIGIN } from "../../../shared/transcript-sources/player-request";
import type { TranscriptSegment } from "../../../shared/transcript-sources/types";
import { parseYouTubeUrl } from "../../note/links/media-url";
import { MARKDOWN_LINK } from "../../note/text/plain-links";

/** A place in a text that leads to a moment of a video, with all that is said until the next. */
export interface TranscriptEntry {
  readonly seconds: number;
  readonly from: number;
  readonly to: number;
}

export interface ParagraphOptions {
  /** A paragraph that is this long ends with its sentence. */
  readonly targetSeconds?: number;
  /** One that is this long ends in any case. */
  readonly maxSeconds?: number;
}

/** The one address of a video, as notes keep it. */
export function watchUrlOf(videoId: string): string {
  return `${VIDEO_PLATFORM_ORIGIN}/watch?v=${videoId}`;
}

/** "1:15", or "1:02:05" from an hour on. */
export function formatTranscriptTimestamp(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  const two = (value: number) => String(value).padStart(2, "0");
  const hours = Math.floor(whole / 3600);
  const minutes = Math.floor(whole / 60) % 60;
  return hours > 0 ? `${hours}:${two(minutes)}:${two(whole % 60)}` : `${minutes}:${two(whole % 60)}`;
}

export function parseTranscriptTimestamp(text: string): number | null {
  const [, hours = 0, minutes, seconds] = /^(?:(\d+):(?=\d\d:))?(\d+):(\d\d)$/.exec(text) ?? [];
  return minutes === undefined ? null : Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);
}

const TIMESTAMP = String.raw`((?:\d+:(?=\d\d:))?\d+:\d\d)`;
/** What the platform's panel reads aloud is copied with it: "1:151 minute, 15 secondsAnd so…". */
const PANEL_LINE = new RegExp(
  String.raw`^${TIMESTAMP}(?:(\d+)\s+hours?,?\s*)?(?:(\d+)\s+minutes?,?\s*)?(\d+)\s+seconds?\s*(.+)$`,
  "i",
);
const TIMED_LINE = new RegExp(String.raw`^${TIMESTAMP}\s+(.+)$`);

/**
 * Reads a transcript that somebody copied: each line with its time, or the times on lines of their own. What follows
 * without a time, such as the words below a speaker's name, belongs to the time before it.
 */
export function parsePastedTranscript(text: string): TranscriptSegment[] {
  const segments: TranscriptSegment[] = [];
  let pending: number | null = null;
  for (const raw of typeof text === "string" ? text.split("\n") : []) {
    const line = raw.trim();
    if (line === "") continue;
    const timed = readPanelLine(line) ?? readTimedLine(line);
    const alone = timed ? null : parseTranscriptTimestamp(line);
    const start = pending ?? segments.at(-1)?.start;
    if (timed) segments.push(timed);
    else if (alone === null && start !== undefined) segments.push({ start, text: line });
    pending = alone;
  }
  return segments;
}

function readPanelLine(line: string): TranscriptSegment | null {
  const [, time = "", hours = 0, minutes = 0, seconds = 0, text = ""] = PANEL_LINE.exec(line) ?? [];
  const start = parseTranscriptTimestamp(time);
  const spoken = Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);
  return start !== null && start === spoken ? { start, text: text.trim() } : null;
}

function readTimedLine(line: string): TranscriptSegment | null {
  const [, time = "", text = ""] = TIMED_LINE.exec(line) ?? [];
  const start = parseTranscriptTimestamp(time);
  return start === null ? null : { start, text: text.trim() };
}

const SENTENCE_END = /[.!?…]["'“”‘’)\]]*$/;

/** Joins captions, which break off every few words, to paragraphs that can be read. */
export function groupTranscriptParagraphs(
  segments: readonly TranscriptSegment[],
  { targetSeconds = 45, maxSeconds = Math.round((targetSeconds * 4) / 3) }: ParagraphOptions = {},
): TranscriptSegment[] {
  const paragraphs: TranscriptSegment[] = [];
  let start = segments[0]?.start ?? 0;
  let texts: string[] = [];
  const close = () => {
    const text = texts.join(" ").replace(/\s+/g, " ").trim();
    if (text !== "") paragraphs.push({ start, text });
    texts = [];
  };
  for (const segment of segments) {
    const lasts = segment.start - start;
    if (texts.length > 0 && lasts >= targetSeconds && (lasts >= maxSeconds || SENTENCE_END.test(texts.at(-1)!))) {
      close();
      start = segment.start;
    }
    texts.push(segment.text.trim());
  }
  close();
  return paragraphs;
}

function transcriptLines(videoUrl: string, paragraphs: readonly TranscriptSegment[]): string {
  const url = watchUrlOf(parseYouTubeUrl(videoUrl)?.videoId ?? "");
  return paragraphs
    .map(({ start, text }) => {
      const seconds = Math.max(0, Math.floor(start));
      return `[${formatTranscriptTimestamp(start)}](${url}&t=${seconds}s) ${text}`;
    })
    .join("\n\n");
}

/** The text of a note that holds nothing but a video's transcript. */
export function buildTranscriptBody(videoUrl: string, paragraphs: readonly TranscriptSegment[]): string {
  return paragraphs.length > 0 ? `${videoUrl}\n\n${transcriptLines(videoUrl, paragraphs)}` : `${videoUrl}\n`;
}

/** What has to be added to a text for the transcript to stand at its end. */
export function appendTranscriptText(
  content: string,
  videoUrl: string,
  paragraphs: readonly TranscriptSegment[],
): string {
  if (paragraphs.length === 0) return "";
  const gap = content === "" || content.endsWith("\n\n") ? "" : content.endsWith("\n") ? "\n" : "\n\n";
  return gap + transcriptLines(videoUrl, paragraphs);
}

/** The places of a text that lead into the video. Any at all means that it holds a transcript. */
export function findTranscriptLinks(content: string, videoId: string): TranscriptEntry[] {
  if (!content || !videoId) return [];
  const found = [...content.matchAll(MARKDOWN_LINK)].flatMap(({ index, 2: address = "" }) => {
    const link = parseYouTubeUrl(address);
    return link?.videoId === videoId ? [{ seconds: link.start, from: index }] : [];
  });
  return found.map((entry, index) => ({ ...entry, to: found[index + 1]?.from ?? content.length }));
}
