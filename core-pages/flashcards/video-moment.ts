import { parseWikilinkTarget } from "../../ui/note/links/wikilinks";
import { parseTranscriptTimestamp } from "../../ui/viewers/transcripts/transcript-text";

/** The moment of a video, in seconds, that a link to a paragraph of its transcript begins with. Null for other links. */
export function videoMomentOf(link: string): number | null {
  const [time = ""] = parseWikilinkTarget(link).alias?.split(" ", 1) ?? [];
  return parseTranscriptTimestamp(time);
}
