import { hashOf } from "../../shared/json/digest";
import { buildElement } from "../kit/build-element";
import { createField } from "../kit/controls";
import { keepLineEnds } from "../note/text/line-ends";
import type { EditedVersion } from "../records/sync/conflict-resolution";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { textOf } from "./conflict-versions";

/** One field holds the whole note, and would be slow with more. */
const MAX_EDITED_BYTES = 2 * 1024 * 1024;

/** What somebody makes of both versions of a note. It begins with their own. */
export class EditedNote {
  private readonly field = buildElement("textarea", {
    class: "kit-input conflict-edited",
    rows: 12,
    spellcheck: false,
  });
  readonly element = createField("The note as it will be", this.field);
  private local: { readonly bytes: Uint8Array; readonly text: string } | null = null;
  /** What the field began with. */
  private begun = "";

  /** Begins with this version, unless somebody has typed since the last one. False if it can't be edited as a text. */
  begin(path: string, version: ReviewedVersion): boolean {
    const { content } = version;
    const text = /\.md$/i.test(path) ? textOf(path, version) : null;
    if (text === null || content.availability !== "available" || content.bytes.length > MAX_EDITED_BYTES) return false;
    this.local = { bytes: content.bytes, text };
    if (this.field.value === this.begun) {
      this.field.value = text;
      this.begun = this.field.value;
    }
    return true;
  }

  async version(): Promise<EditedVersion> {
    const { bytes, text } = this.local!;
    // The field knows line feeds alone.
    const edited = keepLineEnds(text, this.field.value, "\n");
    return { bytes: new TextEncoder().encode(edited), localHash: await hashOf(bytes) };
  }
}
