/** The application that the platform takes the requests for, and its version: the two change together. */
const CLIENT = { package: "com.google.android.youtube", name: "ANDROID", version: "21.28.35", sdk: 30 } as const;

export const VIDEO_PLATFORM_ORIGIN = "https://www.youtube.com";

export interface YouTubePlayerRequest {
  readonly url: string;
  readonly params: Readonly<Record<string, string>>;
  readonly headers: Readonly<Record<string, string>>;
  readonly data: {
    readonly context: { readonly client: Readonly<Record<string, string | number>> };
    readonly videoId: string;
  };
}

/** Asks for what a player needs to know of a video, its captions among it. `key` is the platform's public one. */
export function createYouTubePlayerRequest(
  videoId: string,
  key = "",
  origin: string = VIDEO_PLATFORM_ORIGIN,
): YouTubePlayerRequest {
  return {
    url: `${origin}/youtubei/v1/player`,
    params: key ? { key } : {},
    headers: {
      "Content-Type": "application/json",
      "User-Agent": `${CLIENT.package}/${CLIENT.version} (Linux; U; Android 11) gzip`,
    },
    data: {
      context: {
        client: {
          clientName: CLIENT.name,
          clientVersion: CLIENT.version,
          androidSdkVersion: CLIENT.sdk,
          hl: "en",
          gl: "US",
        },
      },
      videoId,
    },
  };
}
