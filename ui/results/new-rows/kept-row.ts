import { asPlainObject } from "../../../shared/json/values";
import { HalfTyped, leaveWords } from "../../note-session/half-typed";
import { deviceTexts } from "../../platform/device-texts";
import { isEmptyValue } from "../../search/formulas/values";
import { NEW_ROWS_KEY_PREFIX } from "../../vault/startup/device-keys";
import { activeVaultKey } from "../../vault/startup/page-vault";
import type { SearchView } from "../contract/view";
import { typingPlaceOf } from "../typing-place";
import type { FieldValues } from "./defaults";

/** What somebody was filling in under a table when they left it. This device keeps it until the table is shown again. */
export class KeptRow {
  private readonly half: HalfTyped;

  constructor(
    view: Pick<SearchView, "config" | "options">,
    /** What is filled in at this moment. */
    read: () => FieldValues,
  ) {
    this.half = new HalfTyped(typingPlaceOf(view, "row"), () => {
      const filled = Object.entries(read()).filter(([, value]) => !isEmptyValue(value));
      return filled.length > 0 ? JSON.stringify(Object.fromEntries(filled)) : "";
    });
  }

  async takeLeft(): Promise<FieldValues | null> {
    await takeOverRows();
    const text = this.half.takeLeft();
    return text === null ? null : asPlainObject(JSON.parse(text));
  }

  typed(): void {
    this.half.typed();
  }

  keep(): void {
    this.half.typed();
    this.half.keep();
  }

  /** There is nothing to come back to. */
  forget(): void {
    this.half.forget();
  }

  dispose(): void {
    this.half.dispose();
  }
}

/** Earlier versions had the rows of all tables in one text. */
export async function takeOverRows(): Promise<void> {
  const texts = await deviceTexts.open([NEW_ROWS_KEY_PREFIX]);
  const name = NEW_ROWS_KEY_PREFIX + activeVaultKey();
  const text = texts.getItem(name);
  if (text === null) return;
  texts.removeItem(name);
  for (const [place, row] of Object.entries(asPlainObject(JSON.parse(text)))) {
    const [noteId, ...view]: (string | null)[] = JSON.parse(place);
    leaveWords({ at: JSON.stringify(["row", ...view]), noteId: noteId ?? undefined }, JSON.stringify(row));
  }
}
