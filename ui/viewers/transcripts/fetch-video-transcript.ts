/*
 * Fetches the captions of a note's YouTube video and appends them to the note as paragraphs. A
 * note that already has transcript links for the video is left alone. If the source can list its
 * tracks, one is settled on before the fetch. Outcomes such as a closed question come back as a
 * status, while an invalid address or missing captions are thrown.
 */
import type { TranscriptSource } from "../../../shared/transcript-sources/types";
import { parseYouTubeUrl } from "../../note/links/media-url";
import { normalizeLanguageCode } from "../../note/locale/languages";
import type { TrackChoice } from "./track-groups";
import { appendTranscriptText, findTranscriptLinks, groupTranscriptParagraphs, watchUrlOf } from "./transcript-text";

export interface TranscriptRequest {
  readonly videoUrl: string;
  readonly language?: string;
  /** Absent where captions can't be fetched. */
  readonly source: TranscriptSource | undefined;
  getContent(): string;
  appendContent(text: string): void | Promise<void>;
  chooseTrack(choice: TrackChoice): Promise<string | null>;
}

export type TranscriptResult =
  | { readonly status: "exists" | "unavailable" | "cancelled" }
  | { readonly status: "added"; readonly language: string; readonly paragraphCount: number };

/** Puts the words of a note's video at the end of its text. Failures are sentences for the person. */
export async function fetchVideoTranscript(request: TranscriptRequest): Promise<TranscriptResult> {
  const { videoUrl, source } = request;
  const videoId = parseYouTubeUrl(videoUrl)?.videoId;
  if (!videoId) throw new Error("This note does not have a valid YouTube video.");
  const isThere = () => findTranscriptLinks(request.getContent(), videoId).length > 0;
  if (isThere()) return { status: "exists" };
  if (!source) return { status: "unavailable" };

  const wanted = normalizeLanguageCode(request.language) ?? undefined;
  let trackId: string | undefined;
  if (source.listTracks) {
    const { tracks, defaultTrackId } = await source.listTracks(videoId);
    if (tracks.length === 0) throw new Error("This video has no captions available.");
    // A single track is taken without a question. Null from the question ends the work before any
    // captions are fetched.
    const chosen =
      tracks.length === 1
        ? tracks[0]!.id
        : await request.chooseTrack({ tracks, defaultTrackId, preferredLanguage: wanted });
    if (chosen === null) return { status: "cancelled" };
    trackId = chosen;
  }
  const transcript = await source.fetchTranscript(videoId, { language: wanted, trackId });
  const paragraphs = groupTranscriptParagraphs(transcript.segments);
  if (paragraphs.length === 0) throw new Error("No transcript was found for this video.");
  // The language that the source reports comes first. Without one, a chosen track leaves it empty,
  // since that track need not be in the wanted language; only when no track was chosen does the
  // wanted language stand.
  const language = transcript.language ? normalizeLanguageCode(transcript.language) : trackId ? "" : (wanted ?? "");
  if (language === null) throw new Error("The caption source returned an invalid language code.");
  // The note may have got one while the captions were on their way.
  if (isThere()) return { status: "exists" };
  // The content is read afresh, so that the gap before the transcript fits the text as it is now.
  await request.appendContent(appendTranscriptText(request.getContent(), watchUrlOf(videoId), paragraphs));
  return { status: "added", language, paragraphCount: paragraphs.length };
}
