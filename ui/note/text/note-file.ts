import { readForeignHeader } from "./foreign-headers";
import { parseFrontmatter } from "./frontmatter-reader";
import { serializeFrontmatter } from "./frontmatter-writer";
import { locateHeader } from "./header-layout";
import { patchHeader } from "./header-patch";
import { keepLineEnds, usualLineEnd, withLineEnds } from "./line-ends";
import type { NoteFrontmatter } from "./records";

const BYTE_ORDER_MARK = "\ufeff";

/** The text of a new note file. */
export function noteFileText(frontmatter: NoteFrontmatter, body: string): string {
  return `${serializeFrontmatter(frontmatter)}\n${body}`;
}

/** The bytes of a new note file. */
export function serializeNoteFile(frontmatter: NoteFrontmatter, body: string): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(noteFileText(frontmatter, body));
}

/**
 * The text of a note file after a change of its properties or its body. What didn't change keeps its bytes:
 * keys with the value they had keep their lines, comments and quotes; line ends, blank lines after the header
 * and a byte-order mark stay. A body from an editor, which knows line feeds only, gets the file's line ends.
 *
 * A key that is absent from `frontmatter` is removed; one without a value stays when the file has it so.
 * `previous` is the whole text: decode the file with `ignoreBOM`, or its byte-order mark is lost.
 */
export function patchNoteFile(previous: string, frontmatter: NoteFrontmatter, body: string): string {
  const mark = previous.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
  const text = previous.slice(mark.length);
  const lineEnd = usualLineEnd(text);
  const layout = locateHeader(text);
  const foreign = layout ? null : readForeignHeader(text);
  if (foreign) {
    const newBody = keepLineEnds(text.slice(foreign.bodyStart), body, lineEnd).replace(/^(?:\r?\n)+/, "");
    const header = foreign.patch(frontmatter);
    return mark + header + (newBody === "" || header.endsWith("\n") ? "" : lineEnd) + newBody;
  }
  if (!layout) {
    const newBody = keepLineEnds(text, body, lineEnd);
    const header = serializeFrontmatter(frontmatter);
    // A body that begins like a header needs one before it, or it would be read as such.
    if (header === serializeFrontmatter({}) && parseFrontmatter(newBody).content === newBody) return mark + newBody;
    return mark + withLineEnds(`${header}\n`, lineEnd) + newBody;
  }
  const oldBody = text.slice(layout.bodyStart);
  const newBody = keepLineEnds(oldBody, body, lineEnd);
  const gap = gapBefore(newBody, text.slice(layout.closingStart + 3, layout.bodyStart), oldBody, lineEnd);
  return mark + patchHeader(text, layout, frontmatter) + gap + newBody.replace(/^(?:\r?\n)+/, "");
}

/**
 * A text without some keys of its header, if that is in a form that has no line for each key. Whoever compares texts line
 * by line finds the others.
 */
export function withoutUnlinedKeys(text: string, keys: readonly string[]): string {
  if (locateHeader(text)?.isBraced === false) return text;
  const { data, content } = parseFrontmatter(text);
  if (!keys.some((key) => Object.hasOwn(data, key))) return text;
  const rest = Object.entries(data).filter(([key]) => !keys.includes(key));
  return patchNoteFile(text, Object.fromEntries(rest), content);
}

/**
 * The line breaks between header and body. They are not part of a body that is read, so those that an editor has at its top,
 * as after its first line was cut, aren't written: nobody would see them there again, nor take them out.
 */
function gapBefore(newBody: string, gap: string, oldBody: string, lineEnd: string): string {
  return gap === "" && newBody !== "" && newBody !== oldBody ? lineEnd : gap;
}
