/*
 * Finds an HTML file by the path in a note, reads it up to a size limit and builds the document to
 * show, turning each way this can end into a status.
 */
import { buildEmbedDocument } from "../../../shared/html-embed/embed-document";
import { MAX_EMBED_HTML_BYTES } from "../../../shared/html-embed/policies";
import type { LinkData } from "../kit/preview/ports";

export type HtmlEmbedLoad =
  | { readonly status: "ready"; readonly path: string; readonly text: string; readonly srcdoc: string }
  | { readonly status: "missing" }
  | { readonly status: "too-large"; readonly path: string }
  | { readonly status: "error"; readonly path?: string };

/** Reads the HTML file that a note embeds. Never fails. */
export async function loadHtmlEmbed(
  path: string,
  {
    noteDirectory = "",
    data,
  }: { readonly noteDirectory?: string; readonly data: Pick<LinkData, "resolveAssetPath" | "readFile"> | null },
): Promise<HtmlEmbedLoad> {
  let found: string | null = null;
  try {
    // The note's own folder goes first: "a.html" in "x" is looked up as "x/a.html", then as
    // "a.html". Once one is found, ??= skips the rest.
    const references = noteDirectory ? [`${noteDirectory}/${path}`, path] : [path];
    for (const reference of references) found ??= (await data?.resolveAssetPath?.(reference)) ?? null;
    if (found === null || !data?.readFile) return { status: "missing" };
    const bytes = await data.readFile(found, { maxBytes: MAX_EMBED_HTML_BYTES });
    const text = new TextDecoder().decode(bytes);
    const built = buildEmbedDocument(text);
    return built.ok
      ? { status: "ready", path: found, text, srcdoc: built.srcdoc }
      : { status: "too-large", path: found };
  } catch (error) {
    // The size counts only once a file was found; an error while looking it up has no path to
    // report.
    if (found !== null && (error as { code?: unknown } | null)?.code === "size-limit") {
      return { status: "too-large", path: found };
    }
    return { status: "error", ...(found !== null && { path: found }) };
  }
}
