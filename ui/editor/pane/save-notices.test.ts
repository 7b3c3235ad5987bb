/*
 * Drives SaveNotices with fake panes that keep their notice in a map and their retry in a list,
 * which shows who speaks for a group and who is tried again.
 */
import { expect, it } from "vitest";
import { SaveNotices } from "./save-notices";

it("tells of all notes that a full disk refuses in the pane that noticed it last, and tries all of them again", () => {
  const notices = new SaveNotices();
  const shown = new Map<string, string>();
  const tried: string[] = [];
  let tryAll = () => {};
  const join = (noteId: string, reason = "The disk is full.") =>
    notices.add(reason, {
      noteId,
      show(text, retry) {
        shown.set(noteId, text);
        tryAll = retry;
        return () => void shown.delete(noteId);
      },
      retry: () => void tried.push(noteId),
    });
  join("a");
  const leave = join("b");
  expect([...shown]).toEqual([["b", "2 notes could not be saved. The disk is full."]]);
  leave();
  expect([...shown]).toEqual([["a", "The note could not be saved. The disk is full."]]);
  join("c");
  join("d", "The drive is gone.");
  expect([...shown.keys()]).toEqual(["c", "d"]);
  // Joining last makes b the speaker of the full-disk group, so tryAll now holds that group's
  // retry and no longer the one of d.
  join("b");
  tryAll();
  expect(tried).toEqual(["a", "c", "b"]);
  expect([...shown.keys()]).toEqual(["d"]);
});
