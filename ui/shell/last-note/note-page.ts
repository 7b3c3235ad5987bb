/*
 * Rebuilds a note's pane from remembered measurements and the note's text, without a vault. The
 * elements carry the class names that `measureNotePane` looks for, so each length goes back to the
 * kind of element it was taken from. The text stands in a real editor that reports changes where
 * the caller asks for them. The root is returned unattached; putting it into the window and
 * destroying the editor are left to the caller.
 */
import { createEditor } from "../../editor/note-editor/create-editor";
import { applyNoteFont } from "../../editor/pane/note-font";
import { buildElement } from "../../kit/build-element";
import { noteFontPropertyKey } from "../../note/types/builtins";
import { getReadingMode } from "../../note-actions/reading-mode";
import type { NoteSource } from "../../vault/index/note-source";
import type { LastNote } from "./last-note";
import "../../editor/pane/editor-pane.css";
import "./last-note-picture.css";

/** Builds a note's page for the place in the window where it lay. */
export function buildNotePage(note: LastNote, { body, frontmatter }: NoteSource, onChange?: () => void) {
  const heading = buildElement("textarea", { class: "inline-filename-header-input", rows: 1, readonly: true });
  heading.value = note.heading;
  heading.tabIndex = -1;
  heading.style.top = `${note.headingTop}px`;
  const text = buildElement("div", { class: "editor-pane-text" });
  text.style.paddingTop = `${note.textTop}px`;
  const column = buildElement("div", { class: "editor-pane-column" }, heading, text);
  column.style.maxWidth = note.measure;
  const main = buildElement("div", { class: "editor-pane-main" }, column);
  main.style.paddingInline = note.sides;
  const root = buildElement(
    "div",
    { class: "editor-pane last-note" },
    buildElement("div", { class: "editor-pane-body" }, main),
  );
  // The insets are kept in the order of the CSS shorthand, so [85, 9, 9, 313] becomes "85px 9px
  // 9px 313px": top, right, bottom, left.
  root.style.inset = note.insets.map((length) => `${length}px`).join(" ");
  applyNoteFont(root, frontmatter?.[noteFontPropertyKey]);
  const editor = createEditor({
    el: text,
    vault: null,
    content: body,
    autoHeight: true,
    initialReadOnly: getReadingMode(note.noteId),
    ...(onChange && { onChange }),
  });
  return { root, main, editor };
}
