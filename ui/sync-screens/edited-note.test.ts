// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { EditedNote } from "./edited-note";

const version = (text: string): ReviewedVersion => ({
  content: { availability: "available", bytes: new TextEncoder().encode(text) },
  time: null,
});

it("keeps what was typed when the version it began with changes, and the line ends of the file", async () => {
  // Refused for its extension, though the text is readable. The capitals in "a.MD" below show that
  // case doesn't matter.
  expect(new EditedNote("a.txt").begin(version("one"))).toBe(false);
  const note = new EditedNote("a.MD");
  const field = note.element.querySelector("textarea")!;
  const edited = async () => new TextDecoder().decode((await note.version()).bytes);
  expect(note.begin(version("one\r\ntwo\r\n"))).toBe(true);
  expect(await edited()).toBe("one\r\ntwo\r\n");
  field.value = "one\nthree\n";
  // The field no longer holds what it began with, so "four" must not replace "three". The CRLF
  // line ends still come back from the file's text.
  note.begin(version("one\r\nfour\r\n"));
  expect(await edited()).toBe("one\r\nthree\r\n");
});

it("finds what was typed again after a look at the note itself, until somebody has chosen", () => {
  const open = () => {
    const note = new EditedNote("b.md");
    note.begin(version("mine"));
    return { note, field: note.element.querySelector("textarea")! };
  };
  const { note, field } = open();
  field.value = "mine and yours";
  // Setting the value from code fires no event, so the test sends the one that typing would.
  field.dispatchEvent(new Event("input"));
  note.dispose();
  const again = open();
  expect(again.field.value).toBe("mine and yours");
  // Forgets the kept text, so the third opening starts from the version itself.
  again.note.end();
  expect(open().field.value).toBe("mine");
});
