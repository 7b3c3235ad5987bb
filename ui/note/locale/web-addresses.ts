import { LinkifyIt } from "linkify-it";

/** A piece of text with its offsets; `to` is exclusive. */
export interface TextRange {
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

const addresses = finder(false);
const addressesAndDomains = finder(true);

/** Endings of host names that mean a file more often than a country when nothing follows them. */
const FILE_ENDINGS = new Set(["cc", "md", "mm", "pl", "pm", "ps", "py", "rs", "sh", "so", "tf"]);

/** The addresses with a scheme in plain text, without the punctuation around them. */
export function findWebAddresses(text: unknown): TextRange[] {
  return find(addresses, text);
}

/** As `findWebAddresses`, with bare domain names like "example.com/page" too. */
export function findWebAddressesAndDomains(text: unknown): TextRange[] {
  return find(addressesAndDomains, text);
}

function finder(domains: boolean): LinkifyIt {
  const linkify = new LinkifyIt({ fuzzyLink: domains, fuzzyEmail: false });
  for (const scheme of ["ftp:", "//", "mailto:"]) linkify.add(scheme, null);
  return linkify;
}

/** In characters without a blank between them. No host name is longer, and to look for one takes ever more time. */
const LONGEST_DOMAIN = /(?<!\S)\S{2048}/;

function find(linkify: LinkifyIt, given: unknown): TextRange[] {
  const text = String(given ?? "");
  const matches = (LONGEST_DOMAIN.test(text) ? addresses : linkify).match(text) ?? [];
  return matches
    .filter((match) => match.schema !== "" || !looksLikeFile(match.raw))
    .map((match) => ({ from: match.index, to: match.lastIndex, text: match.raw }));
}

function looksLikeFile(domain: string): boolean {
  const ending = /^[^/?#:]*\.([a-z]+)$/i.exec(domain)?.[1];
  return ending !== undefined && !/^www\./i.test(domain) && FILE_ENDINGS.has(ending.toLowerCase());
}
