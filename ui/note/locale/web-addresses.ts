import { LinkifyIt } from "linkify-it";
import { isPermanentlyBlockedScheme } from "../../../shared/links/link-schemes";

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

/** The addresses with a scheme in plain text, without the punctuation around them: also those of other programs. */
export function findWebAddresses(text: unknown): TextRange[] {
  const found = [...find(addresses, text), ...findAppAddresses(String(text ?? ""))];
  // One may stand within another: as what is to be opened, or what a search is for.
  return found
    .sort((a, b) => a.from - b.from)
    .filter((one, at, all) => !all.slice(0, at).some(({ to }) => to > one.from));
}

/** As `findWebAddresses`, with bare domain names like "example.com/page" too. */
export function findWebAddressesAndDomains(text: unknown): TextRange[] {
  return find(addressesAndDomains, text);
}

const APP_ADDRESS = /(?<![\p{L}\p{N}+.-])([a-z][a-z\d+.-]+):\/\/[^\s<>"`]+/giu;
/** What ends a sentence or its brackets, and no address. */
const AROUND = /(?:[.,;:!?'*_~…]+|\)(?<!\([^()]*\)))$/u;

/** Addresses such as "notes://open/plan", which lead into another program. */
function findAppAddresses(text: string): TextRange[] {
  if (!text.includes("://")) return [];
  return [...text.matchAll(APP_ADDRESS)].flatMap(({ 0: written, 1: scheme = "", index: from }) => {
    if (/^(?:https?|ftp)$/i.test(scheme) || isPermanentlyBlockedScheme(scheme)) return [];
    let address = written;
    while (AROUND.test(address)) address = address.replace(AROUND, "");
    return address.endsWith("://") || address.endsWith(":/")
      ? []
      : [{ from, to: from + address.length, text: address }];
  });
}

function finder(domains: boolean): LinkifyIt {
  const linkify = new LinkifyIt({ fuzzyLink: domains, fuzzyEmail: false });
  for (const scheme of ["ftp:", "//", "mailto:"]) linkify.add(scheme, null);
  return linkify;
}

/** In characters without a blank between them. No host name is longer, and to look for one takes ever more time. */
const LONGEST_DOMAIN = /(?<!\S)\S{2048}/;

/** A letter that is none of an address's scheme. */
const BESIDE_ADDRESS = /(?!\p{Script=Latin})[\p{L}\p{N}](?<=[^\0-\x7f])(?=(?:https?|ftp):\/\/|mailto:)/giu;

function find(linkify: LinkifyIt, given: unknown): TextRange[] {
  const text = String(given ?? "");
  // Japanese has no blanks, so an address begins wherever its scheme does.
  const parted = text.replace(BESIDE_ADDRESS, (letter) => " ".repeat(letter.length));
  const matches = (LONGEST_DOMAIN.test(text) ? addresses : linkify).match(parted) ?? [];
  return matches
    .filter((match) => match.schema !== "" || !looksLikeFile(match.raw))
    .map((match) => ({ from: match.index, to: match.lastIndex, text: match.raw }));
}

function looksLikeFile(domain: string): boolean {
  const ending = /^[^/?#:]*\.([a-z]+)$/i.exec(domain)?.[1];
  return ending !== undefined && !/^www\./i.test(domain) && FILE_ENDINGS.has(ending.toLowerCase());
}
