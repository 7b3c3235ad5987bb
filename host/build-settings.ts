/** What a distribution of the application sets for itself. Nothing here is a secret. */

/** The host of the product's public website. */
export const PRODUCT_WEB_HOST = "quimbel.invalid";
export const PRODUCT_WEB_ORIGIN = `https://${PRODUCT_WEB_HOST}`;
/** Where the downloads of each release lie on that host. */
export const RELEASES_PATH = "/releases/";

/** The pages on which people sign in to each calendar provider. */
export const SIGN_IN_HOSTS: ReadonlySet<string> = new Set(["accounts.google.com", "login.microsoftonline.com"]);

/** The video platform's players: its main host and the one that sets no cookies. */
export const VIDEO_EMBED_ORIGINS = ["https://www.youtube.com", "https://www.youtube-nocookie.com"] as const;
/** Every site whose players and cards notes may show in a frame. */
export const MEDIA_EMBED_ORIGINS: readonly string[] = [...VIDEO_EMBED_ORIGINS, "https://platform.twitter.com"];
