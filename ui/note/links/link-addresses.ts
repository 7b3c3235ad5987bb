import {
  hasControlCharacter,
  isPermanentlyBlockedScheme,
  isWebScheme,
  readOpeningScheme,
} from "../../../shared/links/link-schemes";
import { findWebAddressesAndDomains } from "../locale/web-addresses";

/** "localhost:8080" and "example.com:8080/page" have a port, not a scheme. "tel:112" has no port. */
const HOST_WITH_PORT = /^(?!(?:tel|sms|fax|callto):)[^/]*:\d{1,5}(?:[/?#]|$)/i;

/**
 * The address that a link opens outside the application, or null when it leads into the vault or nowhere. A domain
 * name gets the scheme it lacks.
 */
export function normalizeLinkAddress(destination: unknown): string | null {
  const text = String(destination ?? "").trim();
  if (text === "" || hasControlCharacter(text)) return null;
  const scheme = readOpeningScheme(text);
  if (scheme && !HOST_WITH_PORT.test(text)) return isPermanentlyBlockedScheme(scheme) ? null : text;
  const address = text.startsWith("//") ? `https:${text}` : isDomain(text) ? `https://${text}` : "";
  return URL.canParse(address) ? address : null;
}

/** Whether a Markdown link leads out of the vault and may be shown as a link. */
export function isLinkableDestination(destination: unknown): boolean {
  return normalizeLinkAddress(destination) !== null;
}

/** The address if somebody else's note may offer it as a link: to the web, and to no other program. */
export function filterUntrustedAddress(address: string | null): string | null {
  return address !== null && isWebScheme(readOpeningScheme(address)) ? address : null;
}

/** Whether the text is a path as seen from a note, not an address or a path from the root. */
export function isPlainRelativePath(text: string): boolean {
  return text.trim() !== "" && !/^(?:[a-z][a-z\d+.-]*:|[/\\#?])/i.test(text.trim());
}

function isDomain(text: string): boolean {
  const name = text.replace(/:\d+(?=[/?#]|$)/, "");
  const [found] = findWebAddressesAndDomains(name);
  return found !== undefined && found.from === 0 && found.to === name.length;
}
