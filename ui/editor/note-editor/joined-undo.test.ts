// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { Doc } from "yjs";
import { followInsertedLines } from "../../note/text/inserted-lines";
import { JoinedUndoManager } from "./joined-undo";

/**
 * The words go in before the manager exists, so no undo can remove them. With a capture timeout of
 * 0, each later transaction becomes a step of its own, and `canFollow` plays the part of an open
 * editor.
 */
function openText(words: string) {
  const text = new Doc().getText();
  text.insert(0, words);
  const manager = new JoinedUndoManager(text, { captureTimeout: 0 });
  manager.canFollow = () => true;
  return { text, manager };
}

it("takes a block back from another text in one step, and moves it again", () => {
  const [source, target] = [openText("One Two"), openText("a ")];
  const read = () => [source.text.toString(), target.text.toString()];
  target.text.insert(2, "Two");
  source.text.delete(4, 3);
  source.manager.join(target.manager);
  source.text.insert(0, "New ");

  // In the source the joined deletion lies below the later "New ". It is brought to the top of the
  // stack before it is undone, which is why "New " survives while "Two" comes back.
  target.manager.undo();
  expect(read()).toEqual(["New One Two", "a "]);
  target.manager.redo();
  expect(read()).toEqual(["New One ", "a Two"]);
  source.manager.undo();
  expect(read()).toEqual(["New One Two", "a "]);
  source.manager.redo();

  // Alone, the block would be in neither text.
  source.manager.canFollow = () => false;
  // The refused step is dropped from the target's stack, and neither text changes.
  target.manager.undo();
  expect(read()).toEqual(["New One ", "a Two"]);
});

it.each(["source", "target"] as const)("leaves a block whole that was written on, undone in the %s", (from) => {
  const [source, target] = [openText("One\nTwo"), openText("a\n")];
  target.text.insert(2, "Two");
  source.text.delete(3, 4);
  source.manager.join(target.manager, followInsertedLines("a\n", "a\nTwo"));
  // Each undo and redo links new steps to each other. Going there and back first shows that the
  // check for a whole block is handed on to them.
  source.manager.undo();
  source.manager.redo();
  // This origin isn't tracked, so the added words make no step, and the joined one is still the
  // last in the target.
  target.text.doc!.transact(() => target.text.insert(5, " more"), "another program");
  ({ source, target })[from].manager.undo();
  expect([source.text.toString(), target.text.toString()]).toEqual(["One", "a\nTwo more"]);
});

it("tells when a step is undone whose other half no editor holds, and can't redo it alone", () => {
  const { text, manager } = openText("One Two");
  const takeBack = vi.fn();
  text.delete(4, 3);
  manager.whenLastUndone(takeBack);
  text.insert(0, "New ");
  manager.undo();
  expect(takeBack).not.toHaveBeenCalled();
  manager.undo();
  expect([text.toString(), takeBack.mock.calls.length]).toEqual(["One Two", 1]);
  // The redo entry of the deletion was thrown away when its follower was called. The first redo
  // therefore brings "New " back, and the second finds nothing to do.
  manager.redo();
  manager.redo();
  expect(text.toString()).toContain("Two");
});

it("takes back what was done beside the text in its order, and nothing of it twice", () => {
  const { text, manager } = openText("One");
  const done: string[] = [];
  const step = (name: string) => ({ undo: () => done.push(`-${name}`), redo: () => done.push(`+${name}`) });
  text.insert(3, " Two");
  manager.addBeside(step("a"));
  manager.addBeside(step("b"));
  text.insert(0, "New ");
  const read = () => [text.toString(), ...done.splice(0)];
  const press = (direction: "undo" | "redo") => {
    manager[direction]();
    return read();
  };
  // Both steps beside the text stand behind " Two". They wait until "New " is undone, then go one
  // per press, the latest first, before " Two" itself. The fifth press finds nothing left.
  expect([press("undo"), press("undo"), press("undo"), press("undo"), press("undo")]).toEqual([
    ["One Two"],
    ["One Two", "-b"],
    ["One Two", "-a"],
    ["One"],
    ["One"],
  ]);
  expect([press("redo"), press("redo"), press("redo"), press("redo")]).toEqual([
    ["One Two"],
    ["One Two", "+a"],
    ["One Two", "+b"],
    ["New One Two"],
  ]);
  manager.undo();
  manager.undo();
  // Typing empties the redo side, also for steps beside the text. So b, which was undone just
  // before, neither comes back with redo nor is undone a second time; the last undo reaches a.
  text.insert(0, "Now ");
  read();
  expect(press("redo")).toEqual(["Now One Two"]);
  expect([press("undo"), press("undo")]).toEqual([["One Two"], ["One Two", "-a"]]);
});

it("asks before others get words that were taken out while nobody else had the note", async () => {
  const { text, manager } = openText("Hello");
  const audience = {
    open: vi.fn(),
    renewLinks: vi.fn(),
    hasOthers: vi.fn(() => false),
    agree: vi.fn(async () => false),
  };
  manager.audience = audience;
  for (const word of [" one", " two"]) text.insert(text.length, word);
  for (const length of [4, 4]) text.delete(text.length - length, length);
  audience.hasOthers.mockReturnValue(true);
  // The steps before this one were captured while `hasOthers` gave false, which marks them as
  // hidden. This one isn't marked, so undoing it asks nothing.
  text.insert(0, "Oh, ");
  manager.undo();
  expect([text.toString(), audience.agree.mock.calls.length], "that was for others from the start").toEqual([
    "Hello",
    0,
  ]);

  // The second press comes while the first question is still open and is ignored, so `agree` is
  // called once for both. The refusal leaves the step on the stack, to be asked about again.
  manager.undo();
  manager.undo();
  await vi.waitFor(() => expect(audience.agree).toHaveBeenCalledTimes(1));
  expect(text.toString()).toBe("Hello");
  await Promise.resolve();
  audience.agree.mockResolvedValue(true);
  manager.undo();
  await vi.waitFor(() => expect(text.toString()).toBe("Hello one"));
  // The yes given for " one" took the mark from all steps on both stacks, so " two" returns at
  // once. The two calls counted are the refusal and that yes.
  manager.undo();
  expect([text.toString(), audience.agree.mock.calls.length], "one answer is enough").toEqual(["Hello one two", 2]);
});

it("takes back what was done in another text from where one writes, unless that was undone there", () => {
  const [home, other] = [openText("One"), openText("[ ] a")];
  const read = () => [home.text.toString(), other.text.toString()];
  const tick = () => {
    other.text.doc!.transact(() => {
      other.text.delete(1, 1);
      other.text.insert(1, "x");
    });
    home.manager.addStepOf(other.manager);
  };
  home.text.insert(3, " Two");
  tick();
  other.text.insert(5, "b");
  // The tick lies below the later "b" in the other text, yet it alone is taken back, because its
  // step is moved to the top there first.
  home.manager.undo();
  expect(read()).toEqual(["One Two", "[ ] ab"]);
  home.manager.redo();
  expect(read()).toEqual(["One Two", "[x] ab"]);
  other.manager.undo();
  expect(read()).toEqual(["One Two", "[ ] ab"]);
  // The tick was already undone in its own text, so its step is no longer on that stack. The entry
  // here is skipped, and the same press goes on to " Two" instead of doing nothing.
  home.manager.undo();
  expect(read()).toEqual(["One", "[ ] ab"]);
});

it("has a step of its own for what the person did beside the editor, and none for others", () => {
  const { text, manager } = openText("[ ] ");
  // Within a second, writes would be merged into one step. What keeps a, b and c apart is that
  // capturing stops before and after the write with the origin "step"; d has an untracked origin
  // and is never undone.
  manager.captureTimeout = 1000;
  const write = (words: string, origin: string | null) =>
    text.doc!.transact(() => text.insert(text.length, words), origin);
  for (const [words, origin] of [
    ["a", null],
    ["b", "step"],
    ["c", null],
    ["d", "merge"],
  ] as const)
    write(words, origin);
  const seen = [text.toString()];
  while (manager.undo()) seen.push(text.toString());
  expect(seen).toEqual(["[ ] abcd", "[ ] abd", "[ ] ad", "[ ] d"]);
});

it.each([
  ["opens the other text again if its editor was closed", true, ["One Two", "a "]],
  ["leaves words where they are if the other text is gone", false, ["One ", "a Two"]],
])("%s", async (_, isThere, expected) => {
  const [source, target] = [openText("One Two"), openText("a ")];
  target.text.insert(2, "Two");
  source.text.delete(4, 3);
  source.manager.join(target.manager);
  target.manager.canFollow = null;
  const close = vi.fn();
  const open = vi.fn(async () => (isThere ? close : null));
  target.manager.audience = { open, renewLinks: vi.fn(), hasOthers: () => false, agree: vi.fn() };
  source.manager.undo();
  // The undo goes on after `open` has answered, so the test waits for its last effect: one call of
  // `close` if the text is there, or no step left in the source if it is gone.
  await vi.waitFor(() => expect(isThere ? close.mock.calls.length : source.manager.undoStack.length).toBe(+isThere));
  expect([source.text.toString(), target.text.toString()]).toEqual(expected);
  expect([open.mock.calls, target.manager.canFollow]).toEqual([[[target.text]], null]);
});

it("passes over what another view of the text has taken back already", () => {
  const { text, manager } = openText("One");
  const other = new JoinedUndoManager(text, { captureTimeout: 0 });
  text.doc!.transact(() => text.insert(3, " Two"), null);
  text.doc!.transact(() => text.delete(0, 1), "step");
  other.undo();
  expect(text.toString()).toBe("One Two");
  // The deletion is on the stacks of both managers, and the other one has undone it. Undoing it
  // here changes nothing, so the same press goes on to " Two"; otherwise it would seem to have no
  // effect.
  manager.undo();
  expect(text.toString()).toBe("One");
  manager.undo();
  expect([text.toString(), manager.undoStack.length]).toEqual(["One", 0]);
});
