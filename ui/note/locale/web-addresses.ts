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

function find(linkify: LinkifyIt, text: unknown): TextRange[] {
  const matches = linkify.match(String(text ?? "")) ?? [];
  return matches
    .filter((match) => match.schema !== "" || !looksLikeFile(match.raw))
    .map((match) => ({ from: match.index, to: match.lastIndex, text: match.raw }));
}

function looksLikeFile(domain: string): boolean {
  const ending = /^[^/?#:]*\.([a-z]+)$/i.exec(domain)?.[1];
  return ending !== undefined && !/^www\./i.test(domain) && FILE_ENDINGS.has(ending.toLowerCase());
}
