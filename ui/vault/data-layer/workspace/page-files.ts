import { decodeReadable } from "../../../../shared/decode-readable";
import { folderOf, normalizePathSegments } from "../../../../shared/fs/paths";
import { inSlices } from "../../../../shared/slices";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { assetMimeTypeForPath } from "../../fs/admission";
import { canonicalPath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { readOrNull } from "../writing/vault-documents";

// A saved web page comes with a folder of pictures, and with style sheets that show more of them. No note names these.

const PAGE = /\.(?:x?html?|svg|css|m?js)$/i;
/** How the name of a file ends. */
const ENDING = /\.\w{2,5}(?!\w)/g;
/** Names may have blanks and brackets where they stand in quotes. */
const AROUND_ADDRESSES = [
  ['"', "<", ">"],
  ["'", "<", ">"],
  ['"', "'", "<", ">", "(", " ", "\t", "\n", "=", ","],
];
const MAX_ADDRESS = 1000;
const ENDINGS_PER_STEP = 500;

/** Whether a file can have others beside it that it shows. */
export function isPage(path: string): boolean {
  return PAGE.test(path);
}

/** Knows which files the pages of the vault load, as long as they stay as they are. */
export class PageFiles {
  private readonly known = new Map<
    string,
    { readonly version: number | undefined; readonly files: ReadonlySet<string> }
  >();

  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => this.known.clear());
  }

  /** All that a page loads, and what that loads in its turn. Fails if any of it can't be read. */
  async of(page: string): Promise<ReadonlySet<string>> {
    const { index } = this.data;
    const found = new Set<string>();
    const open = [page];
    for (const each of open) {
      for (const file of isPage(each) ? await this.namedIn(each) : []) {
        if (found.has(file) || file === page || index.getAssetMeta(file) === null) continue;
        found.add(file);
        open.push(file);
      }
    }
    return found;
  }

  private async namedIn(page: string): Promise<ReadonlySet<string>> {
    const { fs, index } = this.data;
    // None for one that isn't there yet.
    const version = index.getAssetMeta(page)?.lastModified;
    const known = this.known.get(page);
    if (known && known.version === version) return known.files;
    const bytes = await readOrNull(fs, page);
    const files = bytes ? await inSlices(pathsIn(decodeNoteText(bytes), folderOf(page))) : new Set<string>();
    this.known.set(page, { version, files });
    return files;
  }
}

/** The paths of all that a page in this folder may load, and that could be shared or load more. Links lead elsewhere. */
function* pathsIn(page: string, folder: string): Generator<void, ReadonlySet<string>> {
  const text = page.replaceAll("&quot;", '"').replaceAll("&#39;", "'");
  const found = new Set<string>();
  let count = 0;
  // Parsed as a page, a text could take hours.
  for (const { 0: ending, index } of text.matchAll(ENDING)) {
    if (++count % ENDINGS_PER_STEP === 0) yield;
    if (!isPage(ending) && assetMimeTypeForPath(ending) === null) continue;
    const before = text.slice(Math.max(0, index - MAX_ADDRESS), index);
    const tag = before.lastIndexOf("<");
    if (tag > before.lastIndexOf(">") && /^<a(?:rea)?\s/i.test(before.slice(tag, tag + 6))) continue;
    for (const signs of AROUND_ADDRESSES) {
      const start = Math.max(...signs.map((sign) => before.lastIndexOf(sign))) + 1;
      const address = `${before.slice(start)}${ending}`.replaceAll("&amp;", "&").trim();
      // Of the web, or of another disk.
      if (/^(?:\/|[a-z][a-z\d+.-]*:)/i.test(address)) continue;
      found.add(canonicalPath(normalizePathSegments(`${folder}/${decodeReadable(address)}`)));
    }
  }
  return found;
}
