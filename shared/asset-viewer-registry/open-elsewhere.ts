import { BUILT_IN_ASSET_VIEWERS, externalOpenMimeType, isExternallyOpenable, lookupAssetViewers } from "./built-in";
import type { ExternalOpenEligibility } from "./types";

/** The usual ending of the names of files of a type; null for a type that isn't known. */
export function endingOfType(mimeType: string): string | null {
  const known = BUILT_IN_ASSET_VIEWERS.flatMap(({ types }) => types).find((type) => type.mimeTypes.includes(mimeType));
  return known?.extension ?? [...OTHER_TYPES].find(([, type]) => type === mimeType)?.[0] ?? null;
}

export interface OpeningElsewhere extends ExternalOpenEligibility {
  readonly mimeType: string | null;
}

/** Viewers whose kinds hold nothing that another application would run. */
const HARMLESS_VIEWERS: ReadonlySet<string> = new Set(["image", "audio", "video", "email", "csv", "text"]);

/** Kinds without a viewer here. They, too, only hold data. */
const OTHER_TYPES: ReadonlyMap<string, string> = new Map(
  `
  zip application/zip
  7z application/x-7z-compressed
  rar application/vnd.rar
  tar application/x-tar
  gz application/gzip
  tgz application/x-compressed-tar
  bz2 application/x-bzip2
  xz application/x-xz
  zst application/zstd
  epub application/epub+zip
  mobi application/x-mobipocket-ebook
  azw3 application/vnd.amazon.mobi8-ebook
  djvu image/vnd.djvu
  cbz application/vnd.comicbook+zip
  cbr application/vnd.comicbook-rar
  odg application/vnd.oasis.opendocument.graphics
  psd image/vnd.adobe.photoshop
  xcf image/x-xcf
  kra application/x-krita
  tif image/tiff
  tiff image/tiff
  heic image/heic
  heif image/heif
  ico image/vnd.microsoft.icon
  avi video/x-msvideo
  wmv video/x-ms-wmv
  mpg video/mpeg
  mpeg video/mpeg
  opus audio/x-opus+ogg
  wma audio/x-ms-wma
  aiff audio/x-aiff
  mid audio/midi
  midi audio/midi
  ttf font/ttf
  otf font/otf
  ics text/calendar
  vcf text/vcard
  gpx application/gpx+xml
  kml application/vnd.google-earth.kml+xml
  dxf image/vnd.dxf
  dwg image/vnd.dwg
  stl model/stl`
    .trim()
    .split("\n")
    .map((line) => line.trim().split(" ") as [string, string]),
);

/**
 * Whether the system's own application may open a file. Only kinds that are known to hold data may: what a system does
 * with any other, and whether it runs it, nobody can tell from here.
 */
export function openingElsewhere(path: string): OpeningElsewhere {
  const known = isExternallyOpenable(path);
  const { extension } = known;
  if (known.eligible) return { ...known, mimeType: externalOpenMimeType(extension) };
  const { viewer, mimeType } = lookupAssetViewers({ path });
  // A browser would run the scripts of an SVG.
  const isHarmless = viewer !== null && HARMLESS_VIEWERS.has(viewer.id) && extension !== "svg";
  const type = isHarmless ? mimeType : (OTHER_TYPES.get(extension) ?? null);
  return { eligible: type !== null, macroCapable: false, extension, mimeType: type };
}

/** How programs, scripts and launchers begin. Some systems go by that, whatever the file is called. */
const PROGRAM_STARTS = ["MZ", "\x7fELF", "#!", "[Desktop Entry]"];
export const PROGRAM_START_BYTES = 16;

/** Whether a file is a program by its first bytes. */
export function startsLikeProgram(bytes: Uint8Array): boolean {
  const start = String.fromCharCode(...bytes.subarray(0, PROGRAM_START_BYTES));
  return PROGRAM_STARTS.some((each) => start.startsWith(each));
}
