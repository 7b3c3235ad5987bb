/*
 * Reads what a paste or drop carries in its DataTransfer: picture files, the web address of a
 * picture, or the path of a vault file. The functions for pictures accept a missing transfer and
 * answer with an empty list or null. Text is fetched through one helper that turns a refused read
 * into an empty string, so the callers treat unreadable and absent data alike. Where several
 * sources could answer, they are tried in a fixed order and the first usable one wins.
 */
import { isParsedSoon } from "../../../../shared/html-embed/parsing-work";
import { normalizeLinkAddress } from "../../../note/links/link-addresses";
import { readVaultDragItems } from "../../../records/navigation/vault-drag";
import { isImageTarget } from "../preview/asset-links";

// What a paste or a drop brings.

const IMAGE_EXTENSIONS: Readonly<Record<string, string>> = {
  "image/jpeg": "jpg",
  "image/svg+xml": "svg",
  "image/x-icon": "ico",
  "image/vnd.microsoft.icon": "ico",
};

/** The ending of a picture's file, without its dot. */
export function getExtensionFromMime(type: string): string {
  // Parameters and capitals are dropped before the lookup, so `image/SVG+xml; charset=utf-8` is
  // looked up as `image/svg+xml` and gives `svg`.
  const mime = type.toLowerCase().split(";", 1)[0]!.trim();
  // A plain subtype serves as its own ending, as in `image/webp`. One with a plus, dot or hyphen
  // that the table lacks fails the pattern and becomes `png`.
  return IMAGE_EXTENSIONS[mime] ?? /^image\/([a-z\d]+)$/.exec(mime)?.[1] ?? "png";
}

/** The pictures of a transfer, each once. */
export function imageFilesFromTransfer(transfer: DataTransfer | null | undefined): File[] {
  if (!transfer) return [];
  const items = Array.from(transfer.items ?? []).flatMap((item) => {
    const file = item.type.startsWith("image/") ? item.getAsFile() : null;
    return file ? [file] : [];
  });
  const found = distinctImages(items);
  // The file list is read only when the items yield no picture, so a picture that stands in both
  // is taken once.
  return found.length > 0 ? found : distinctImages(Array.from(transfer.files ?? []));
}

function distinctImages(files: readonly File[]): File[] {
  const byKey = new Map<string, File>();
  for (const file of files) {
    // Files that agree in name, size, time and type count as one, and the first is kept.
    const key = [file.name, file.size, file.lastModified, file.type].join(":");
    if (file.type.startsWith("image/") && !byKey.has(key)) byKey.set(key, file);
  }
  return [...byKey.values()];
}

/** The address of a picture that was dragged or copied from a page. */
export function imageUrlFromTransfer(
  transfer: DataTransfer | null | undefined,
  { allowExtensionless = false }: { readonly allowExtensionless?: boolean } = {},
): string | null {
  if (!transfer) return null;
  const list = readText(transfer, "text/uri-list").split(/\r?\n/);
  // In a `text/uri-list`, lines that begin with `#` are comments, so the first line with an
  // address is taken.
  const listed = normalizeLinkAddress(list.find((line) => line.trim() !== "" && !line.startsWith("#")));
  const plain = normalizeLinkAddress(readText(transfer, "text/plain"));
  const html = readText(transfer, "text/html");
  const source =
    html &&
    isParsedSoon(html) &&
    new DOMParser().parseFromString(html, "text/html").querySelector("img[src]")?.getAttribute("src");
  // Null must become undefined here: URL.canParse would read null as the text "null", an invalid
  // base, and reject even absolute addresses.
  const base = listed ?? plain ?? undefined;
  if (source && URL.canParse(source, base)) {
    const address = normalizeLinkAddress(new URL(source, base).href);
    if (address) return address;
  }
  // A bare address may lead to an ordinary page, so it must end like a picture unless the caller
  // allows otherwise.
  const isImage = (address: string | null) => address !== null && (allowExtensionless || namesImage(address));
  return isImage(listed) ? listed : isImage(plain) ? plain : null;
}

/**
 * Only the path is judged, so a query such as `?w=300` after `a.png` doesn't hide the ending.
 */
function namesImage(address: string): boolean {
  return URL.canParse(address) && isImageTarget(new URL(address).pathname);
}

/** Some types can't be read while something is dragged. */
function readText(transfer: DataTransfer, type: string): string {
  try {
    return transfer.getData(type);
  } catch {
    return "";
  }
}

/** The path of a file that was dragged from one of the application's lists. */
export function draggedVaultFilePath(transfer: DataTransfer): string | null {
  for (const item of readVaultDragItems(transfer)) if (item.kind === "file") return item.path;
  const text = readText(transfer, "text/plain").trim();
  // `raw: a/b.png` gives `a/b.png`; text without the prefix, or with nothing behind it, gives
  // null.
  return (text.startsWith("raw:") && text.slice("raw:".length).trim()) || null;
}
