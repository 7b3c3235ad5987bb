// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { EditedNote } from "./edited-note";

const version = (text: string): ReviewedVersion => ({
  content: { availability: "available", bytes: new TextEncoder().encode(text) },
  time: null,
});

it("keeps what was typed when the version it began with changes, and the line ends of the file", async () => {
  const note = new EditedNote();
  const field = note.element.querySelector("textarea")!;
  const edited = async () => new TextDecoder().decode((await note.version()).bytes);
  expect(note.begin("a.txt", version("one"))).toBe(false);
  expect(note.begin("a.MD", version("one\r\ntwo\r\n"))).toBe(true);
  expect(await edited()).toBe("one\r\ntwo\r\n");
  field.value = "one\nthree\n";
  note.begin("a.MD", version("one\r\nfour\r\n"));
  expect(await edited()).toBe("one\r\nthree\r\n");
});
