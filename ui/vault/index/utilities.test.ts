/*
 * Checks two helpers against real parsed input: cover choice runs on the destinations extracted
 * from a note body, and the privacy probe runs on an in-memory vault whose files change after the
 * index has scanned them.
 */
import { expect, it } from "vitest";
import { extractLinkDestinations } from "../../note/links/link-destinations";
import { pickNoteCover } from "./note-cover";
import { NotePrivacyProbe } from "./note-privacy";
import { noteText, openTestIndex } from "./test-index";

it.each([
  ["a picture after a video", "[v](https://youtu.be/x) ![[a.png]]", "a.png"],
  ["only a video", "[x](https://a.b) [v](https://www.youtube.com/watch?v=1)", "https://www.youtube.com/watch?v=1"],
  ["a picture beside the note", "![](./img/a%20b.png)", "Projects/img/a b.png"],
  ["a picture by its path", "![](img/a.png)", "img/a.png"],
  ["a picture outside the vault", "![](../../a.png) ![](https://a.b/c.png)", null],
  ["other embeds", "![[Plan]] [[a.png]]", null],
])("takes for the cover of a note %s", (_, body, expected) => {
  // The note's folder matters: `./img/a%20b.png` resolves under `Projects`, while `../../a.png`
  // climbs above the vault root and gives null.
  expect(pickNoteCover(extractLinkDestinations(body), "Projects/Plan.md")).toBe(expected);
});

it("reads a note to tell whether it is private only when the index may be out of date", async () => {
  const { fs, index, write, reads } = await openTestIndex({ "A.md": noteText("a", "A"), "B.md": noteText("b", "B") });
  const ports = { fs, getNoteMeta: (id: string) => index.getNoteMeta(id) };
  // No scan follows, so the index still holds B without its private flag.
  await write("B.md", noteText("b", "B", "", "private: true\n"));
  const probe = new NotePrivacyProbe({ ...ports, isIndexTrusted: true });
  expect(await probe.probeNotePrivacy("a")).toEqual({ private: false, path: "A.md" });
  expect(await probe.probeNotePrivacy("b")).toEqual({ private: true, path: "B.md" });
  expect(await probe.probeNotePrivacy("b")).toEqual({ private: true, path: "B.md" });
  // Opening the index emptied the read log, so this proves that A needed no read and B's second
  // probe reused the first.
  expect(reads()).toEqual(["B.md"]);
  await fs.delete("A.md");
  const untrusting = new NotePrivacyProbe({ ...ports, isIndexTrusted: false });
  expect(await untrusting.probeNotePrivacy("a")).toEqual({ private: false, path: "A.md" });
  // A deleted file is still observed, with -1 for size and time, while the answer comes from the
  // index's remaining record.
  expect(untrusting.observedFiles).toEqual([{ path: "A.md", kind: "file", size: -1, modifiedAt: -1 }]);
});
