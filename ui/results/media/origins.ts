/**
 * Where embedded players and cards come from. The host's content policy names the same sites, so a change here needs
 * one there.
 */
export const VIDEO_EMBED_ORIGIN = "https://www.youtube-nocookie.com";
export const POST_EMBED_ORIGIN = "https://platform.twitter.com";
/** The pictures that stand for videos. */
export const VIDEO_THUMBNAIL_ORIGIN = "https://i.ytimg.com";
