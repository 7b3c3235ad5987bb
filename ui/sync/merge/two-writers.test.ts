// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import fc from "fast-check";
import { expect, it } from "vitest";
import { Doc } from "yjs";
import { editSharedText } from "../../editor/note-editor/shared-text";
import { diffTextToEdits } from "../../note/text/diff-text";
import { mergeBodies } from "../../note-session/merge-bodies";
import { applyTextEdits } from "../../vault/live/text-edits";
import { TRANSACTION_ORIGINS } from "../../vault/live/transaction-origins";
import { mergeNoteText } from "./note-text";

/** Somebody who types in an open note, whose text goes to the server and back while they go on. */
class Writer {
  private readonly ydoc = new Doc();
  private readonly view: EditorView;
  /** What this device had from the server last. */
  private agreed: string;
  /**
   * The text on its way to the server, or null if there is none. An empty text can be under way
   * too, hence the checks against null.
   */
  private sent: string | null = null;

  constructor(
    private readonly server: { text: string },
    caret: number,
    /** One key after the other. An empty one goes to the beginning of the note. */
    private readonly keys: string[],
  ) {
    this.agreed = server.text;
    this.ydoc.getText().insert(0, server.text);
    this.view = new EditorView({
      doc: server.text,
      selection: { anchor: caret },
      extensions: editSharedText(this.ydoc.getText()),
    });
  }

  get text(): string {
    return this.view.state.doc.toString();
  }

  /**
   * Once the keys have run out, a call does nothing, so the test may go on calling it.
   */
  type(): void {
    const key = this.keys.shift();
    if (key === "") this.view.dispatch({ selection: { anchor: 0 } });
    else if (key) this.view.dispatch(this.view.state.replaceSelection(key), { userEvent: "input.type" });
  }

  /** The answer comes with the next call. */
  exchange(): void {
    // Calls alternate: one takes the text as it is now, the next merges that with what the server
    // holds by then. If "ab" was sent and "abc" stands here when the answer comes, the "c" isn't
    // part of that merge.
    const { sent, agreed, server } = this;
    this.sent = sent === null ? this.text : null;
    if (sent === null) return;
    const note = { path: "a.md", base: agreed, ours: sent, theirs: server.text, acceptedIncoming: true };
    const merged = mergeNoteText(note);
    if (merged.kind === "conflict") throw new Error(merged.reason);
    server.text = merged.text;
    this.agreed = merged.text;
    // With the sent text as the base, what was typed since counts as one side's change and the
    // server's outcome as the other's, so neither overwrites the other.
    const shown = mergeBodies(sent, this.text, merged.text);
    const edits = diffTextToEdits(this.text, shown);
    // The edits go into the shared text, while `text` reads the view: the next sending relies on
    // the editor extension to bring them there.
    this.ydoc.transact(() => applyTextEdits(this.ydoc.getText(), edits), TRANSACTION_ORIGINS.merge);
  }

  finish(): void {
    while (this.keys.length > 0) this.type();
    // Four calls hold at least one sending with its answer, also if an answer was still due at the
    // start.
    for (let turn = 0; turn < 4; turn += 1) this.exchange();
  }

  close(): void {
    this.view.destroy();
  }
}

const LINES = [
  ["milk and bread", "call Anna", "fix the bike"],
  ["pay the rent", "go swimming", "write to Ben"],
] as const;

it.each<[string, string, (line: string) => readonly string[]]>([
  ["at the top of a note", "‸First\nSecond\n", (line) => [...line, "\n"]],
  ["at the top, from where they go back there for each line", "‸First\nSecond\n", (line) => ["", ...line, "\n"]],
  ["below the same line", "First‸\nSecond\n", (line) => ["\n", ...line]],
  ["at the end", "First\nSecond‸", (line) => ["\n", ...line]],
  ["in an empty note", "‸", (line) => [...line, "\n"]],
  ["in a list", "- one‸\n- two\n", (line) => ["\n- ", ...line]],
  ["in an empty line", "First\n\n‸\n\nSecond\n", (line) => [...line, "\n"]],
])("keeps all lines whole that two people type at the same time %s", (_, start, keysOf) => {
  const step = fc.record({ who: fc.nat(1), keys: fc.nat(6) });
  fc.assert(
    fc.property(fc.array(step, { minLength: 20, maxLength: 60 }), (steps) => {
      const server = { text: start.replace("‸", "") };
      const writers = LINES.map((lines) => new Writer(server, start.indexOf("‸"), lines.flatMap(keysOf)));
      for (const { who, keys } of steps) {
        // Both type equally much, but only one exchanges, so their texts drift apart. With 0 keys,
        // an exchange comes without typing.
        for (let count = 0; count < keys; count += 1) for (const writer of writers) writer.type();
        writers[who]!.exchange();
      }
      // The first writer finishes before the last keys of the second reach the server, so it needs
      // another round to get them.
      for (let round = 0; round < 2; round += 1) for (const writer of writers) writer.finish();
      const texts = writers.map(({ text }) => text);
      for (const writer of writers) writer.close();
      expect(texts).toEqual([server.text, server.text]);
      const written = server.text.split("\n").map((line) => line.replace("- ", ""));
      // A torn line doesn't pass the filter and is then missing, and one that was doubled is there
      // twice. Sorting leaves the order of the lines open.
      expect(written.filter((line) => LINES.flat().includes(line as never)).sort()).toEqual(LINES.flat().sort());
    }),
    { numRuns: 60 },
  );
});
