import { hashOf } from "../../../shared/json/digest";
import { readProperties } from "../../note/properties/read-properties";
import { noteFileText } from "../../note/text/note-file";
import type { LockedNoteText, WrittenNoteText } from "./ports";

/** Takes the text that was sealed apart. */
export function parseNoteText(markdown: string): WrittenNoteText {
  const { own, content } = readProperties(markdown.replace(/^\ufeff/, ""));
  return { frontmatter: own, content, rawText: markdown };
}

/**
 * Tells two texts of a note apart. Line ends don't count, as editors know line feeds only, and no more does the title:
 * a rename must not keep an editor from saving.
 */
export function revisionOf({ frontmatter, content }: LockedNoteText): Promise<string> {
  const { title: _, ...others } = frontmatter;
  return hashOf(new TextEncoder().encode(noteFileText(others, content.replaceAll("\r\n", "\n"))));
}
