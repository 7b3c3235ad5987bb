/** What the updater says of an update, as far as it is used. Nothing of it is trusted. */
export interface UpdateRecord {
  readonly version?: unknown;
  readonly files?: unknown;
  readonly path?: unknown;
  readonly releaseNotes?: unknown;
}

const VERSION = /^[\dA-Za-z.+-]{1,64}$/;
const MAX_NOTES_LENGTH = 8000;
const MAX_ADDRESS_LENGTH = 1024;

/**
 * Surrounding blanks are dropped before the check, so " 1.2.0 " gives "1.2.0". Blanks within, an
 * empty text or more than 64 characters give null.
 */
export function versionOf({ version }: UpdateRecord): string | null {
  const text = typeof version === "string" ? version.trim() : "";
  return VERSION.test(text) ? text : null;
}

/** The release notes as one text; null without any. */
export function notesText({ releaseNotes }: UpdateRecord): string | null {
  // Takes a plain text or an object with a `note`; anything else becomes an empty text, which the
  // list then filters out.
  const noteOf = (entry: unknown): string => {
    if (typeof entry === "string") return entry;
    const note = (entry as { note?: unknown } | null)?.note;
    return typeof note === "string" ? note : "";
  };
  const notes = Array.isArray(releaseNotes) ? releaseNotes.map(noteOf).filter(Boolean) : [noteOf(releaseNotes)];
  // Trimmed before the cut, so that leading blanks don't use up the 8000 characters. An empty
  // result turns into null.
  return notes.join("\n\n").trim().slice(0, MAX_NOTES_LENGTH) || null;
}

/** The address of the disk image, if it lies among the releases. */
export function macDownloadUrl({ files, path }: UpdateRecord, releasesUrl: string): string | null {
  const listed = Array.isArray(files) ? files.map((file) => (file as { url?: unknown } | null)?.url) : [];
  // The listed files come before `path`, and the first address that passes wins. Entries without a
  // usable `url` are passed over.
  for (const address of [...listed, path]) {
    const safe = safeReleaseUrl(address, releasesUrl);
    if (safe) return safe;
  }
  return null;
}

function safeReleaseUrl(address: unknown, releasesUrl: string): string | null {
  // The length is checked before any parsing.
  if (typeof address !== "string" || address === "" || address.length > MAX_ADDRESS_LENGTH) return null;
  const releases = new URL(releasesUrl);
  if (!URL.canParse(address, releases)) return null;
  // A relative address is resolved against the releases address, and `..` is worked out before the
  // path is compared. With a releases path of `/dl/`, `app.dmg` becomes `/dl/app.dmg` and passes,
  // while `../app.dmg` becomes `/app.dmg` and gives null.
  const url = new URL(address, releases);
  const isSafe =
    url.protocol === "https:" &&
    url.origin === releases.origin &&
    url.pathname.startsWith(releases.pathname) &&
    url.pathname.toLowerCase().endsWith(".dmg");
  return isSafe ? url.href : null;
}

export type UpdateFailure = "feed_missing" | "network" | "signature" | "other";

/** Why the updater failed, in one of four words: its own texts may hold addresses and paths. */
export function classifyUpdateFailure(error: unknown): UpdateFailure {
  // Anything can be thrown, so a value that is no object is read as one without fields and ends as
  // "other".
  const fields = (typeof error === "object" && error !== null ? error : {}) as Readonly<Record<string, unknown>>;
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  const status = fields["statusCode"] ?? fields["status"];
  const [code, message] = [text(fields["code"]), text(fields["message"])];
  // A 403 counts as missing too. This test comes first, so an error that also mentions the network
  // is still "feed_missing".
  const isMissing = status === 404 || status === 403 || code === "ERR_UPDATER_CHANNEL_FILE_NOT_FOUND";
  if (isMissing || /\b404\b/.test(message) || /cannot find latest/i.test(message)) return "feed_missing";
  // The code must begin with one of these, so `ECONN` covers both `ECONNRESET` and `ECONNREFUSED`;
  // a message may hold its shorter list of words anywhere.
  if (
    /^(?:ERR_(?:INTERNET|NETWORK|NAME_NOT|CONNECTION|TIMED_OUT|PROXY)|ENOTFOUND|ECONN|ETIMEDOUT|EAI_AGAIN)/.test(
      code,
    ) ||
    /ERR_INTERNET_DISCONNECTED|ERR_NETWORK|ENOTFOUND|ECONNREFUSED|ETIMEDOUT/.test(message)
  ) {
    return "network";
  }
  // Messages match in either case, codes only in capitals.
  return /sha512|checksum|signature/i.test(message) || /SIGNATURE|CHECKSUM/.test(code) ? "signature" : "other";
}
