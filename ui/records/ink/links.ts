import { isPlainObject } from "../../../shared/json/values";
import { isInkIdentity } from "./check-record";
import { INK_LIMITS } from "./constants";
import type { InkLinkTarget } from "./types";

const SCHEME_WITH_HOST = /^[a-z][a-z\d+.-]*:\/\//i;
const SCHEME = /^([a-z][a-z\d+.-]*):(.*)$/i;

/** The web address that a person wrote or pasted, in its full form, or null when it is none. */
export function normalizeInkUrl(text: unknown): string | null {
  if (typeof text !== "string") return null;
  const written = text.trim();
  if (written === "" || /[\s\u0000-\u001f\u007f]/.test(written)) return null;
  let address = written;
  if (!SCHEME_WITH_HOST.test(written)) {
    // What looks like a scheme may be a host with its port.
    const [, name = "", rest = ""] = SCHEME.exec(written) ?? [];
    const isHost = (name.includes(".") || name.toLowerCase() === "localhost") && /^\d+(?:$|[/?#])/.test(rest);
    if (name !== "" && !isHost) return null;
    address = `https://${written}`;
  }
  try {
    const { protocol, host, href } = new URL(address);
    return /^https?:$/.test(protocol) && host !== "" && href.length <= INK_LIMITS.urlLength ? href : null;
  } catch {
    return null;
  }
}

/** The target with nothing but its own fields, or null when it leads nowhere. */
export function normalizeInkLinkTarget(value: unknown): InkLinkTarget | null {
  if (!isPlainObject(value)) return null;
  const { kind, id, bookmarkId, url } = value;
  if (kind === "url") {
    const address = normalizeInkUrl(url);
    return address === null ? null : { kind, url: address };
  }
  if ((kind !== "note" && kind !== "bookmark") || !isInkIdentity(id)) return null;
  if (kind === "bookmark" || bookmarkId === undefined || bookmarkId === null) return { kind, id };
  return isInkIdentity(bookmarkId) ? { kind, id, bookmarkId } : null;
}
