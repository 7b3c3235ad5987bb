import { isPlainObject } from "../json/values";
import { VIDEO_PLATFORM_ORIGIN } from "./player-request";

const PATIENCE_MS = 4000;

/** A video's title and who made it, or null. It only fills in a field, so it never fails. */
export async function fetchVideoMetadata(
  videoUrl: string,
): Promise<{ readonly title: string; readonly author: string } | null> {
  if (typeof videoUrl !== "string" || videoUrl === "") return null;
  try {
    const query = new URLSearchParams({ url: videoUrl, format: "json" });
    const response = await fetch(`${VIDEO_PLATFORM_ORIGIN}/oembed?${query}`, {
      signal: AbortSignal.timeout(PATIENCE_MS),
      credentials: "omit",
    });
    const found: unknown = response.ok ? await response.json() : null;
    if (!isPlainObject(found) || typeof found.title !== "string") return null;
    return { title: found.title, author: typeof found.author_name === "string" ? found.author_name : "" };
  } catch {
    return null;
  }
}
