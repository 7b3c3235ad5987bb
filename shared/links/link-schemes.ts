/**
 * Schemes that no note can ever open: they run code in the page, read files of the device, or reach programs that
 * take commands from an address.
 */
const BLOCKED_SCHEMES: ReadonlySet<string> = new Set(
  `about app blob brave chrome chrome-extension chrome-untrusted data devtools edge file filesystem hcp jar javascript
  livescript mhtml mk mocha moz-extension ms-appinstaller ms-its ms-msdt ms-officecmd opera res resource safari-extension
  search search-ms shell vbscript vivaldi view-source`.split(/\s+/),
);

/** The lower-case scheme of a link, or of a scheme given alone, as "Zotero" or "zotero://"; "" when there is none. */
export function readSchemeName(linkOrScheme: unknown): string {
  const text = String(linkOrScheme ?? "").trim();
  return /^([a-z][a-z\d+.-]*)(?::|$)/i.exec(text)?.[1]?.toLowerCase() ?? "";
}

/** The lower-case scheme of a link that may go to another program, or "" for a text that is no such link. */
export function readOpeningScheme(link: unknown): string {
  const text = String(link ?? "").trim();
  // A letter alone is a drive of Windows.
  const scheme = /^([a-z][a-z\d+.-]+):./i.exec(text)?.[1]?.toLowerCase() ?? "";
  return hasControlCharacter(text) || !URL.canParse(text) ? "" : scheme;
}

export function isPermanentlyBlockedScheme(scheme: string): boolean {
  return BLOCKED_SCHEMES.has(readSchemeName(scheme));
}

export function isWebScheme(scheme: string): boolean {
  return scheme === "http" || scheme === "https";
}

/** Browsers drop some of these from an address, which would make another scheme of it. */
export function hasControlCharacter(text: string): boolean {
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (code < 32 || code === 127) return true;
  }
  return false;
}
