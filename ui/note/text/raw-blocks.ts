import { closesFence, type Fence } from "./fences";

/** A construct whose lines are not Markdown. */
export type RawBlock =
  | { readonly kind: "fence"; readonly fence: Fence }
  | { readonly kind: "comment" | "processing-instruction" | "cdata" | "declaration" | "html-block" }
  | { readonly kind: "raw-tag"; readonly tag: string };

/** The HTML construct that a line opens and leaves open, or null. Fences are for `openFence`. */
export function openRawBlock(line: string): RawBlock | null {
  const rest = line.replace(/^ {1,3}/, "");
  if (rest.startsWith("<!--")) return rest.includes("-->") ? null : { kind: "comment" };
  if (rest.startsWith("<?")) return rest.includes("?>") ? null : { kind: "processing-instruction" };
  if (rest.startsWith("<![CDATA[")) return rest.includes("]]>") ? null : { kind: "cdata" };
  if (rest.startsWith("<!")) return rest.includes(">") ? null : { kind: "declaration" };
  const tag = /^<([a-z][a-z\d-]*)\b/i.exec(rest)?.[1]?.toLowerCase();
  if (tag === undefined || !rest.includes(">")) return null;
  if (RAW_TAGS.has(tag)) {
    return new RegExp(`</${tag}\\s*>`, "i").test(rest) ? null : { kind: "raw-tag", tag };
  }
  return BLOCK_TAGS.has(tag) ? { kind: "html-block" } : null;
}

/**
 * Whether a comment begins on a line and goes on below it. Nothing in it is a heading or code, once it has an end: while
 * that isn't written yet, all below it stays what it is.
 */
export function beginsComment(line: string): boolean {
  return line.includes("<!--") && openRawBlock(line)?.kind === "comment";
}

/** Whether a line still lies inside the construct. The line that ends one is Markdown again, but for a fence's. */
export function continuesRawBlock(block: RawBlock, line: string): boolean {
  switch (block.kind) {
    case "fence":
      return !closesFence(line, block.fence);
    case "comment":
      return !line.includes("-->");
    case "processing-instruction":
      return !line.includes("?>");
    case "cdata":
      return !line.includes("]]>");
    case "declaration":
      return !line.includes(">");
    case "raw-tag":
      return !new RegExp(`^ {0,3}</${block.tag}\\s*>`, "i").test(line);
    case "html-block":
      return line.trim() !== "";
  }
}

const RAW_TAGS = new Set(["pre", "script", "style", "textarea"]);

const BLOCK_TAGS = new Set(
  (
    "address article aside base basefont blockquote body caption center col colgroup dd details dialog dir div dl dt " +
    "fieldset figcaption figure footer form frame frameset h1 h2 h3 h4 h5 h6 head header hr html iframe legend li " +
    "link main menu menuitem nav noframes ol optgroup option p param search section summary table tbody td tfoot th " +
    "thead title tr track ul"
  ).split(" "),
);
