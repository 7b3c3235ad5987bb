/*
 * Offers both versions of each value that two devices changed at once, and puts such values into
 * words. createValueChoices takes its label and button texts from describeValue, which asks the
 * property schema about notes and derives words from the key names for settings files. Nothing is
 * stored here: a click only passes the resolution and the value to the callback.
 */
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { ownValue } from "../note/properties/plain-data";
import { notePropertyField } from "../note/properties/schema";
import { propertyValueText } from "../note/properties/value-text";
import { NOTE_TYPE_REGISTRY_PATH, PROPERTY_DEFINITIONS_PATH, TAG_REGISTRY_PATH } from "../note/registry-files";
import { SAVED_VIEWS_PATH } from "../records/search/constants";
import type { ConflictResolution } from "../records/sync/conflict-resolution";
import type { ReviewedValue } from "../records/sync/conflict-review";
import { syncedFileKind } from "../records/sync/path-kinds";
import { hint } from "./view-parts";

type Choose = (resolution: ConflictResolution, value: ReviewedValue) => void;

/** Of each value that was changed here and elsewhere at the same time, both to choose from. */
export function createValueChoices(
  path: string,
  values: readonly ReviewedValue[],
  choose: Choose,
): readonly HTMLElement[] {
  // Without values the hint is left out too, so the caller gets nothing to show.
  if (values.length === 0) return [];
  return [
    hint("Everything else is joined. Until you choose, the values of the other device stand."),
    ...values.map((value) => {
      const { label, words } = describeValue(path, value);
      // The visible text is just the value, so the accessible name adds what it belongs to and
      // where it comes from, as in "Status: In progress, from this device".
      const button = (resolution: ConflictResolution, text: string, from: string) =>
        createButton({
          label: text,
          attributes: { "aria-label": `${label}: ${text}, from ${from}` },
          onClick: () => choose(resolution, value),
        });
      const side = (from: string, control: HTMLElement) =>
        buildElement("div", null, buildElement("p", { class: "settings-hint", text: `From ${from}` }), control);
      return buildElement(
        "div",
        { class: "conflict-value", role: "group", "aria-label": label },
        buildElement("h3", { text: label }),
        buildElement(
          "div",
          { class: "conflict-versions" },
          side("this device", button("keep-local", words(value.local), "this device")),
          side("another device", button("keep-incoming", words(value.incoming), "another device")),
        ),
      );
    }),
  ];
}

/** Settings files of whose members people know nothing by the names that these have there. */
const SETTINGS: Readonly<Record<string, string>> = {
  [NOTE_TYPE_REGISTRY_PATH]: "Note type",
  [PROPERTY_DEFINITIONS_PATH]: "Property",
  [TAG_REGISTRY_PATH]: "Tag",
  [SAVED_VIEWS_PATH]: "Saved view",
};

/** How people know a value, and what they read of it. */
export function describeValue(
  path: string,
  { member, within }: Pick<ReviewedValue, "member" | "within">,
): { readonly label: string; words(value: unknown): string } {
  // The path of members must not be empty. Its last part is the name: "propertiesOpen" for
  // ["book", "propertiesOpen"].
  const name = member.at(-1)!;
  if (syncedFileKind(path) !== "note") {
    // For the note types file and within ["Book"] this gives Note type “Book”, and the label
    // becomes Note type “Book”: Properties open. A file that isn't listed in SETTINGS adds nothing
    // in front.
    const place = [ownValue(SETTINGS, path), ...within.map((part) => `“${part}”`)].filter(Boolean).join(" ");
    return { label: [place, inWords(name)].filter(Boolean).join(": "), words: (value) => settingText(value) };
  }
  // The field is looked up with the value in place, as the schema takes the note's values as
  // input. That is why words asks again for each value.
  const fieldOf = (value: unknown) => {
    const values = { [name]: value };
    return notePropertyField(name, { noteType: "note", frontmatter: values, customValues: values });
  };
  // An empty value is enough to find the label. A property without one goes by its own name, as
  // "mood" does.
  return {
    label: fieldOf("")?.label || name,
    // Option labels are keyed by text, hence String. "in-progress" becomes "In progress", and a
    // value without such a label falls back to the general wording.
    words: (value) => ownValue(fieldOf(value)?.optionLabels, String(value)) || propertyValueText(value),
  };
}

/** What a file is called to whoever is asked about values in it. */
export function nameOfAsked(path: string): string {
  // "Plan.md" becomes "Plan". Folders in front of the name are kept.
  return syncedFileKind(path) === "note" ? path.replace(/\.md$/i, "") : "Settings of this vault";
}

/**
 * Calls itself for the parts of lists and objects, so [true, false] reads "on, off". An empty list
 * says "nothing", and null is left to propertyValueText.
 */
function settingText(value: unknown): string {
  if (typeof value === "boolean") return value ? "on" : "off";
  if (Array.isArray(value)) return value.length === 0 ? "nothing" : value.map(settingText).join(", ");
  if (typeof value !== "object" || value === null) return propertyValueText(value);
  return Object.entries(value)
    .map(([name, part]) => `${inWords(name)}: ${settingText(part)}`)
    .join(", ");
}

/** "propertiesOpen" is "Properties open". */
function inWords(name: string): string {
  if (name === "label") return "Name";
  // Drops a leading "id:" or "key:", then puts a space where a capital follows a small letter and
  // for each run of dashes or underscores. "key:due-date" turns into "due date", which the next
  // line makes "Due date".
  const words = name.replace(/^(?:id|key):/, "").replace(/(?<=[a-z])(?=[A-Z])|[-_]+/g, " ");
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
}
