import { hashOf, sha256Hex } from "../../shared/json/digest";
import { buildElement } from "../kit/build-element";
import { createField } from "../kit/controls";
import { keepLineEnds } from "../note/text/line-ends";
import { HalfTyped } from "../note-session/half-typed";
import type { EditedVersion } from "../records/sync/conflict-resolution";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { fileKeyOf } from "../vault/index/path-rules";
import { textOf } from "./conflict-versions";

/** One field holds the whole note, and would be slow with more. */
const MAX_EDITED_BYTES = 2 * 1024 * 1024;

/** What somebody makes of both versions of a note. It begins with their own. */
export class EditedNote {
  private readonly field = buildElement("textarea", {
    class: "kit-input conflict-edited",
    rows: 12,
    spellcheck: false,
    onInput: () => this.half.typed(),
  });
  readonly element = createField("Resolved Markdown", this.field);
  private local: { readonly bytes: Uint8Array; readonly text: string } | null = null;
  /** What the field began with. */
  private begun = "";
  /** Whoever looks at the note itself first finds what they have typed again, as after a crash. */
  private readonly half: HalfTyped;

  constructor(private readonly path: string) {
    const place = { at: "conflict", noteId: fileKeyOf(path) };
    this.half = new HalfTyped(place, () => JSON.stringify([sha256Hex(this.begun), this.field.value]));
  }

  /** Begins with this version, unless somebody has typed since the last one. False if it can't be edited as a text. */
  begin(version: ReviewedVersion): boolean {
    const { path } = this;
    const { content } = version;
    const text = /\.md$/i.test(path) ? textOf(path, version) : null;
    if (text === null || content.availability !== "available" || content.bytes.length > MAX_EDITED_BYTES) return false;
    this.local = { bytes: content.bytes, text };
    if (this.field.value === this.begun) {
      this.field.value = text;
      this.begun = this.field.value;
      const [begun, typed] = JSON.parse(this.half.takeLeft() ?? "[]");
      if (typeof typed === "string" && begun === sha256Hex(this.begun)) this.field.value = typed;
    }
    return true;
  }

  /** The person has chosen. */
  end(): void {
    this.half.forget();
  }

  dispose(): void {
    this.half.dispose();
  }

  async version(): Promise<EditedVersion> {
    const { bytes, text } = this.local!;
    // The field knows line feeds alone.
    const edited = keepLineEnds(text, this.field.value, "\n");
    return { bytes: new TextEncoder().encode(edited), localHash: await hashOf(bytes) };
  }
}
