/*
 * Runs projections of one small note and checks what they show, write and refuse. The note is
 * opened twice in the same `TestWorld`: `source` plays another writer, and `projection` holds the
 * part under test. What one of them writes has to reach the other, so most cases change the note
 * through `source` and then look at the snapshot, or the other way round.
 */
import { expect, it, vi } from "vitest";
import { TestWorld } from "../../../note-session/test-world";
import type { NoteProjectionDescriptor } from "../../kit/projection/contracts";
import type { ProjectionOptions } from "./contracts";
import { createNoteProjection } from "./open-projection";

/**
 * "first" begins at index 6, behind "# One" and its line break; the edits below count on that.
 */
const body = "# One\nfirst\n## Inner\n# Two\nsecond <!--^=abcdefgh-->\n";
const block = { kind: "anchor", blockId: "abcdefgh", extent: "block" } as const;
const section = { kind: "heading", heading: "One" } as const;

async function project(descriptor: NoteProjectionDescriptor, options?: ProjectionOptions) {
  const world = new TestWorld(body);
  const source = await world.open();
  const projection = createNoteProjection(await world.open(), descriptor, options);
  return { world, source, projection };
}

it("writes a part back where it stands now, and tells everybody", async () => {
  const { source, projection } = await project(block);
  const seen: unknown[] = [];
  projection.subscribe(({ text }) => seen.push(text));
  source.replaceRange(0, 0, "before\n");
  expect(projection.replace("changed")).toBe(true);
  expect(source.getCurrent().body).toBe(`before\n${body.replace("second", "changed")}`);
  expect(projection.replace("changed")).toBe(false);
  // One call comes from subscribing, one from the line put in above, one from the edit. The second
  // `replace` adds none, as the text already reads so. The space before the anchor stays part of
  // the text, though the caller left it out.
  expect(seen).toEqual(["second ", "second ", "changed "]);
});

it("loses a part whose anchor goes, and finds it again after an undo", async () => {
  const onLost = vi.fn();
  const { source, projection } = await project(block, { onLost });
  source.replaceBody(body.replace(" <!--^=abcdefgh-->", ""));
  expect(projection.getCurrent()).toMatchObject({ readOnly: true, capabilities: { reason: "missing-anchor" } });
  expect(() => projection.replace("x")).toThrow(expect.objectContaining({ name: "ProjectionUnresolvedError" }));
  source.replaceBody(body);
  expect(projection.getCurrent()).toMatchObject({ text: "second ", readOnly: false });
  // Two reads and a refused edit came after the loss, yet only a change of status or reason is
  // told.
  expect(onLost).toHaveBeenCalledOnce();
});

it("refuses what would land in another text than its writer saw", async () => {
  const { world, source, projection } = await project(section);
  const { revision } = projection.getCurrent();
  source.replaceRange(6, 6, "very ");
  expect(() => projection.replace("x", { expectedRevision: revision })).toThrow("changed meanwhile");
  world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" });
  // The revision is still stale here, but the read-only check in `replace` comes before it and
  // decides the error.
  expect(() => projection.replace("x", { expectedRevision: revision })).toThrow(
    expect.objectContaining({ name: "ProjectionReadOnlyError", reason: "viewer" }),
  );
  expect(source.getCurrent().body).toBe(body.replace("first", "very first"));
});

it("says that an edit was made when only something after it failed", async () => {
  const { source, projection } = await project(section);
  // Observers run once the change is in the text, so this throws too late to stop the edit.
  source.ytext?.observe(() => {
    throw new Error("a view failed");
  });
  expect(() => projection.replace("# One\nnew")).toThrow(expect.objectContaining({ committed: true }));
  expect(source.getCurrent().body).toContain("# One\nnew\n# Two");
});

// The last two columns are the text while the range is held and after it is let go. Without the
// hold the descriptor decides again: "One" is gone in the first row, the new "# " ends the section
// in the second, and the anchor marks only the last paragraph in the third.
it.each([
  ["a renamed heading", section, "# Renamed\nfirst\n# More", "# Renamed\nfirst\n# More", null],
  ["a heading that ends the section", section, "# One\nfirst\n# ", "# One\nfirst\n# ", "# One\nfirst"],
  ["a second paragraph", block, "two\n\nblocks", "two\n\nblocks ", "blocks "],
])("keeps to its text while somebody writes in it: %s", async (_, descriptor, text, shown, after) => {
  const { source, projection } = await project(descriptor);
  const letGo = projection.holdRange();
  projection.replace(text);
  source.replaceRange(0, 0, "before\n");
  expect(projection.getCurrent().text).toBe(shown);
  // The line put in above has moved the part by 7, so this lands right only if the held range
  // moved too.
  projection.replace(`${text}!`);
  expect(source.getCurrent().body).toContain(`${text}!`);
  projection.replace(text);
  letGo();
  expect(projection.getCurrent().text ?? null).toBe(after);
});

it("has all of its text again when what took its place is undone", async () => {
  const { source, projection } = await project(section);
  const { text } = projection.getCurrent();
  const history = projection.createBodyHistory();
  projection.holdRange();
  // The history stands in for the options: `replace` takes the origin from it, and so the undo
  // covers this edit.
  projection.replace("Other words", history);
  source.replaceRange(0, 0, "before\n");
  history.undo();
  expect(projection.getCurrent().text).toBe(text);
});

it("lets go of the note once, however often it is released", async () => {
  const { projection, source } = await project(section);
  const history = projection.createBodyHistory();
  expect(() => projection.createBodyHistory()).toThrow("already has an integrated history");
  expect(projection.release()).toBe(projection.release());
  expect(history.getAvailability().released).toBe(true);
  // The other lease must outlive the release of this one.
  source.replaceBody("still open elsewhere");
  expect(() => projection.replace("x")).toThrow("no longer open");
});
