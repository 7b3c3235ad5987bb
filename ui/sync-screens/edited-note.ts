import { hashOf } from "../../shared/json/digest";
import { buildElement } from "../kit/build-element";
import { createField } from "../kit/controls";
import { keepLineEnds } from "../note/text/line-ends";
import type { EditedVersion } from "../records/sync/conflict-resolution";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { textOf } from "./conflict-versions";

/** One field holds the whole note, and would be slow with more. */
const MAX_EDITED_BYTES = 2 * 1024 * 1024;

/** What was typed in place of a note's own version, by its path. Whoever looks at the note itself first finds it again. */
const unsent = new Map<string, { readonly begun: string; readonly typed: string }>();

/** What somebody makes of both versions of a note. It begins with their own. */
export class EditedNote {
  private readonly field = buildElement("textarea", {
    class: "kit-input conflict-edited",
    rows: 12,
    spellcheck: false,
    onInput: () => void unsent.set(this.path, { begun: this.begun, typed: this.field.value }),
  });
  readonly element = createField("Resolved Markdown", this.field);
  private local: { readonly bytes: Uint8Array; readonly text: string } | null = null;
  /** What the field began with. */
  private begun = "";

  constructor(private readonly path: string) {}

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
      const kept = unsent.get(path);
      if (kept?.begun === this.begun) this.field.value = kept.typed;
    }
    return true;
  }

  /** The person has chosen. */
  end(): void {
    unsent.delete(this.path);
  }

  async version(): Promise<EditedVersion> {
    const { bytes, text } = this.local!;
    // The field knows line feeds alone.
    const edited = keepLineEnds(text, this.field.value, "\n");
    return { bytes: new TextEncoder().encode(edited), localHash: await hashOf(bytes) };
  }
}
