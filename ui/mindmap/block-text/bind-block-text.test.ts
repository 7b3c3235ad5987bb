import { expect, it, vi } from "vitest";
import { createNoteProjection } from "../../editor/surfaces/projection/open-projection";
import { TestWorld } from "../../note-session/test-world";
import { bindBlockText } from "./bind-block-text";

/** A label as its editor would be: it shows a text, and tells what is typed. */
class Label {
  text = "";
  shown = 0;
  readOnly = false;
  private listener: ((text: string) => void) | null = null;

  setText(text: string, { readOnly }: { readonly readOnly: boolean }): void {
    Object.assign(this, { text, readOnly, shown: this.shown + 1 });
    // Reports a text given by the binding just like typing, so the binding has to ignore what it
    // hears while it applies one, or it would write its own text back.
    this.listener?.(text);
  }
  getText = () => this.text;
  onTextChange = (listener: (text: string) => void) => {
    this.listener = listener;
    return () => {
      this.listener = null;
    };
  };
  type(text: string): void {
    this.text = text;
    this.listener?.(text);
  }
}

async function bind(text: string, blockId = "ab") {
  const world = new TestWorld(text);
  const note = await world.open();
  const surface = new Label();
  const onLost = vi.fn();
  const onRefused = vi.fn();
  const binding = await bindBlockText({
    noteId: "n",
    blockId,
    surface,
    onLost,
    onRefused,
    open: async (_, descriptor, options) => createNoteProjection(await world.open(), descriptor, options),
  });
  return { world, note, surface, binding, onLost, onRefused };
}

it("shows a heading without its anchor, and writes what is typed before it", async () => {
  const { note, surface, binding } = await bind("# Old <!--mm:ab-->\ntext\n");
  expect(surface.text.trimEnd()).toBe("# Old");
  surface.type("# New name");
  expect(note.getCurrent().body).toBe("# New name <!--mm:ab-->\ntext\n");
  surface.type("# New name ");
  // The note's text differs from the label's at most in blanks at the line's end, so the count
  // stays at the 1 from binding.
  expect(surface.shown).toBe(1);
  expect(binding.state).toMatchObject({ lineStart: 0, anchor: { format: "mindmap", blockId: "ab" } });
});

it("follows the note, and only where its own block changed", async () => {
  const { note, surface } = await bind("# Old <!--mm:ab-->\ntext\n");
  note.replaceRange(0, 0, "before\n");
  expect(surface.shown).toBe(1);
  // The seven characters of "before\n" moved the heading, so 9 to 12 is now "Old".
  note.replaceRange(9, 12, "Bold");
  expect(surface.shown).toBe(2);
  expect(surface.text.trimEnd()).toBe("# Bold");
});

it("keeps the blank behind the word that was just typed while others write before it", async () => {
  const { note, surface } = await bind("# Old <!--mm:ab-->\n");
  surface.type("# Old sea ");
  note.replaceRange(2, 2, "Very ");
  // Not trimmed here: without the blank, the next word typed would stick to "sea".
  expect(surface.text).toBe("# Very Old sea ");
});

it("tells when the block is gone, keeps the words, and finds it again", async () => {
  const { note, surface, binding, onLost } = await bind("# Old <!--mm:ab-->\n");
  note.replaceBody("other");
  expect(onLost).toHaveBeenCalledWith(expect.objectContaining({ status: "lost", reason: "missing-anchor" }));
  expect(binding.state).toBeNull();
  expect(surface.text.trimEnd()).toBe("# Old");
  note.replaceBody("# Back <!--mm:ab-->");
  expect(surface.text.trimEnd()).toBe("# Back");
});

it("says what the note refuses, and shows the note's text again", async () => {
  const { world, note, surface, binding, onRefused } = await bind("# Old <!--mm:ab-->\n");
  surface.type("# Old <!--mm:ab--> twice");
  expect(onRefused).toHaveBeenCalledWith(expect.objectContaining({ text: "# Old <!--mm:ab--> twice" }));
  expect(surface.text.trimEnd()).toBe("# Old");
  world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" });
  // The text is the same as before, but a changed readOnly alone makes the binding set the surface
  // again.
  expect(surface.readOnly).toBe(true);
  binding.destroy();
  binding.destroy();
  surface.type("# Late");
  expect(note.getCurrent().body).toBe("# Old <!--mm:ab-->\n");
});
