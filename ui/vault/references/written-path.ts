import { assetOpenRoute } from "../../../shared/asset-viewer-registry/built-in";
import { decodeReadable } from "../../../shared/decode-readable";
import { fileNameOf } from "../../../shared/fs/paths";
import { parseWikilinkTarget, signedTitles } from "../../note/links/wikilinks";
import { canonicalPath } from "../index/path-rules";

/** What a link says of its file. In a wikilink, the file's name may hold the "#" or "^" before which a title ends. */
export function writtenPath(destination: string, bindingSpec = ""): string {
  const sign = bindingSpec.search(/[#^]/);
  // Nearly all such links name a heading or a block, and no file with an ending.
  if (sign < 0 || !bindingSpec.includes(".", sign) || assetOpenRoute(destination) !== null) return destination;
  const names = [...signedTitles(parseWikilinkTarget(bindingSpec.trim()))];
  return names.find((name) => assetOpenRoute(name) !== null)?.trim() ?? destination;
}

/** No path is longer. A picture that is written into its link has millions of characters, and stands for no file. */
const MAX_PATH = 4096;

/**
 * How a text reads when its percent, number and question marks are part of a file's name: as it stands, or with signs
 * written as in an address. Nothing where it holds none of them.
 */
export function wholePaths(text: string): readonly string[] {
  if (text.length > MAX_PATH || !/[%#?:]/.test(text) || text.includes("://")) return [];
  return [text, decodeReadable(text)];
}

/** Whether a text ends in the name of the file that it leads to, and not in a query or an anchor. */
export function namesWholeFile(text: string, path: string): boolean {
  const key = (written: string) => canonicalPath(fileNameOf(written)).toLowerCase();
  return wholePaths(text).some((written) => key(written) === key(path));
}
