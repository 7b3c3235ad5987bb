/*
 * Declares the viewers that come with the program and answers which of them opens a file. Each
 * viewer is written as a small text table, which types turns into one match per extension and
 * viewer completes with the settings they share. The registry is built from the list once, when
 * the module loads, and the exported functions put their questions to that one instance. Most of
 * them only pass the call on; assetOpenRoute first turns away paths without an extension.
 */
import { assetExtension } from "./extensions";
import { createAssetViewerRegistry } from "./registry";
import type {
  AssetLookupOptions,
  AssetMetadata,
  AssetRoute,
  AssetTypeMatch,
  AssetViewerDefinition,
  AssetViewerLookup,
  ExternalOpenEligibility,
} from "./types";

/**
 * Used for the viewers whose limits are binary; the table and document readers below have decimal
 * ones, so 10 * MiB and 10_000_000 are different limits.
 */
const MiB = 1024 * 1024;

/** Each line holds extensions, then their MIME types, then "external" or "macros" for what may open elsewhere. */
function types(table: string): AssetTypeMatch[] {
  // A table on a single line goes through the same steps as one line. A blank line inside a table
  // would yield an empty extension.
  return table
    .trim()
    .split("\n")
    .flatMap((line) => {
      // A line with two cells leaves the last one undefined, which means that the file doesn't
      // open elsewhere.
      const [extensions = "", mimeTypes = "", opens] = line.split("|").map((cell) => cell.trim());
      // "jpg jpeg | image/jpeg" becomes two matches with the same MIME type. Names must be
      // separated by exactly one space, as a second one would add an empty name. Any third cell
      // permits opening elsewhere, and "macros" also sets macroCapable, so a macro-capable type is
      // openable too, as the registry demands.
      return extensions.split(" ").map((extension) => ({
        extension,
        mimeTypes: mimeTypes.split(" "),
        canOpenExternally: opens !== undefined,
        macroCapable: opens === "macros",
      }));
    });
}

/**
 * Fills in what the viewers have in common, so that a definition states just what sets it apart.
 */
function viewer(
  id: string,
  label: string,
  readMode: AssetViewerDefinition["readMode"],
  maxBytes: number | null,
  table: string,
  other: Partial<AssetViewerDefinition> = {},
): AssetViewerDefinition {
  const common = { loader: id, priority: 100, cancellable: true, readOnly: true } as const;
  // The last spread wins over the shared settings. That is how the office viewer replaces its
  // loader and drops its priority from 100 to 10, while others merely add a route.
  return { id, label, readMode, maxBytes, ...common, types: types(table), ...other };
}

/**
 * A file whose MIME type isn't listed for its extension gets no viewer: a.png sent as image/jpeg
 * ends as unknown. Source code therefore lists text/plain beside its own types, as it is often
 * served that way. Nothing reads the bytes of the last group, so it has the read mode "none" and
 * no size limit; the registry refuses that mode together with a limit. Extensions on one line
 * share all their types, so one that needs another type or another third cell gets its own line,
 * as tsv does beside csv.
 */
export const BUILT_IN_ASSET_VIEWERS: readonly AssetViewerDefinition[] = [
  viewer("pdf", "PDF", "bytes", 256 * MiB, "pdf | application/pdf", { route: "pdf" }),
  viewer(
    "image",
    "Image",
    "object-url",
    100 * MiB,
    `
    png | image/png
    jpg jpeg | image/jpeg
    gif | image/gif
    webp | image/webp
    svg | image/svg+xml
    bmp | image/bmp
    avif | image/avif`,
    { route: "image" },
  ),
  viewer(
    "email",
    "Email",
    "bytes",
    50 * MiB,
    `
    eml | message/rfc822
    msg | application/vnd.ms-outlook`,
  ),
  viewer("interactive-html", "Interactive HTML", "bytes", 25 * MiB, "html htm | text/html"),
  viewer("text", "Text", "bytes", 10 * MiB, "txt text log ini cfg conf | text/plain"),
  viewer(
    "code",
    "Source code",
    "bytes",
    10 * MiB,
    `
    js mjs cjs | text/javascript application/javascript text/plain
    jsx | text/javascript text/plain
    ts tsx | text/x-typescript application/typescript text/plain
    css | text/css text/plain
    json | application/json text/plain
    yaml yml | application/yaml text/yaml application/x-yaml text/plain
    xml | application/xml text/xml text/plain
    py | text/x-python text/plain
    rb | text/x-ruby text/plain
    java | text/x-java-source text/plain
    c h | text/x-c text/plain
    cpp | text/x-c++src text/plain
    cs | text/x-csharp text/plain
    go | text/x-go text/plain
    rs | text/x-rust text/plain
    sh | application/x-sh text/x-shellscript text/plain
    sql | application/sql text/plain`,
  ),
  viewer(
    "audio",
    "Audio",
    "object-url",
    128 * MiB,
    `
    mp3 | audio/mpeg
    wav | audio/wav audio/x-wav audio/wave
    ogg | audio/ogg application/ogg
    flac | audio/flac audio/x-flac
    m4a | audio/mp4 audio/x-m4a
    aac | audio/aac`,
  ),
  viewer(
    "video",
    "Video",
    "object-url",
    256 * MiB,
    `
    mp4 | video/mp4
    webm | video/webm
    mov | video/quicktime
    m4v | video/x-m4v video/mp4
    mkv | video/x-matroska`,
  ),
  viewer("mermaid", "Mermaid diagram", "bytes", MiB, "mmd mermaid | text/vnd.mermaid text/plain"),
  // The readers of tables and documents count their limits in round millions.
  viewer(
    "csv",
    "CSV/TSV table",
    "bytes",
    10_000_000,
    `
    csv | text/csv application/csv text/plain
    tsv | text/tab-separated-values text/plain`,
  ),
  viewer(
    "xlsx",
    "Spreadsheet",
    "bytes",
    20_000_000,
    `
    xlsx | application/vnd.openxmlformats-officedocument.spreadsheetml.sheet | external
    xlsm | application/vnd.ms-excel.sheet.macroEnabled.12 | macros`,
  ),
  viewer(
    "docx",
    "Word document",
    "bytes",
    20_000_000,
    "docx | application/vnd.openxmlformats-officedocument.wordprocessingml.document | external",
  ),
  viewer(
    "pptx-outline",
    "Presentation outline",
    "bytes",
    20_000_000,
    "pptx | application/vnd.openxmlformats-officedocument.presentationml.presentation | external",
  ),
  viewer(
    "office-document",
    "Office document",
    "none",
    null,
    `
    doc | application/msword | macros
    rtf | application/rtf text/rtf | external
    docm | application/vnd.ms-word.document.macroEnabled.12 | macros
    dot | application/msword | external
    dotx | application/vnd.openxmlformats-officedocument.wordprocessingml.template | external
    dotm | application/vnd.ms-word.template.macroEnabled.12 | macros
    xls | application/vnd.ms-excel | macros
    xlsb | application/vnd.ms-excel.sheet.binary.macroEnabled.12 | macros
    xlt | application/vnd.ms-excel | external
    xltx | application/vnd.openxmlformats-officedocument.spreadsheetml.template | external
    xltm | application/vnd.ms-excel.template.macroEnabled.12 | macros
    ppt | application/vnd.ms-powerpoint | macros
    pptm | application/vnd.ms-powerpoint.presentation.macroEnabled.12 | macros
    pps | application/vnd.ms-powerpoint | external
    ppsx | application/vnd.openxmlformats-officedocument.presentationml.slideshow | external
    pot | application/vnd.ms-powerpoint | external
    potx | application/vnd.openxmlformats-officedocument.presentationml.template | external
    odt | application/vnd.oasis.opendocument.text | external
    ods | application/vnd.oasis.opendocument.spreadsheet | external
    odp | application/vnd.oasis.opendocument.presentation | external`,
    { loader: "external-open", priority: 10 },
  ),
];

/**
 * A mistake in the tables, such as a repeated id or an executable extension, throws here, so
 * importing the module fails at once and not some later lookup.
 */
export const BUILT_IN_REGISTRY = createAssetViewerRegistry(BUILT_IN_ASSET_VIEWERS);

/** Which viewers can show a file that is no note, and which of them should. */
export function lookupAssetViewers(metadata: AssetMetadata, options?: AssetLookupOptions): AssetViewerLookup {
  // Plug-in viewers come with the options of a call; the registry itself is created from the
  // built-in ones alone.
  return BUILT_IN_REGISTRY.lookup(metadata, options);
}

/** Whether the system's own application may open the file. */
export function isExternallyOpenable(path: string): ExternalOpenEligibility {
  // The letter case of the path doesn't matter: "Budget.XLSM" is eligible, macro-capable and has
  // the extension "xlsm".
  return BUILT_IN_REGISTRY.isExternallyOpenable(path);
}

export function externalOpenMimeType(extension: string): string | null {
  // Expects the extension in lower case and without its dot; "docm" gives its MIME type, "XLSX"
  // gives null.
  return BUILT_IN_REGISTRY.externalOpenMimeType(extension);
}

/** Where a file opens, from its path alone; null when nothing shows it. */
export function assetOpenRoute(path: unknown): AssetRoute | null {
  // Links to headings ask for each of their names, and there are very many.
  if (assetExtension(path) === "") return null;
  // Only the path is passed on, so neither size nor MIME type plays a part, and a file too large
  // for its viewer still gets that viewer's route. For "a.SVG" the first candidate is the image
  // viewer and the answer is "image"; "a.exe" has an extension but no candidates, so the answer is
  // null.
  return lookupAssetViewers({ path: typeof path === "string" ? path : "" }).viewers[0]?.route ?? null;
}
