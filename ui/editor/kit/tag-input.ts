/*
 * Builds a field that turns typed words into a list of unique tags, drawn as pills. Typing,
 * leaving the field, choosing a suggestion, removing a pill and asking for the value all end in
 * one function, which compares the lists, draws, announces and reports. A list set from outside
 * goes round it and is only drawn. The typed text lives in the input alone until it is taken in.
 */
import { announce } from "../../kit/announce";
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { createMoreButton, VALUES_AT_ONCE } from "../../kit/more-button";
import { createTypeahead, makeTypeaheadEntry, type TypeaheadEntry } from "../../kit/typeahead";
import { tagToken } from "../../note/text/inline-tags";
import { endsTag, parseTagListText } from "./tag-list";
import "./tag-input.css";

export interface TagInputOptions {
  readonly value?: readonly string[];
  readonly placeholder?: string;
  readonly onChange?: (tags: readonly string[]) => void;
  /** The tags that are offered while typing. */
  readonly suggestions?: () => readonly string[];
}

export interface TagInput {
  readonly el: HTMLElement;
  /** The list, with what is still being typed. */
  getValue(): readonly string[];
  setValue(tags: readonly string[]): void;
  /** Puts the caret into the field; the range is that of the text being typed. */
  focusRange(from?: number, to?: number): void;
  destroy(): void;
}

/** A list of tags to edit: each a pill, with a field for the next one behind them. */
export function createTagInput(options: TagInputOptions = {}): TagInput {
  const { placeholder = "Add tags...", onChange, suggestions = () => [] } = options;
  let tags: readonly string[] = [...(options.value ?? [])];
  let shown = VALUES_AT_ONCE;
  const input = buildElement("input", {
    id: uniqueElementId("tag-input"),
    class: "tag-input-field",
    type: "text",
    "aria-label": placeholder.replace(/\.+$/, ""),
    spellcheck: "false",
  });
  const pills = buildElement("span", { class: "tag-input-pills", role: "list", "aria-label": "Tags" });
  const el = buildElement("div", { class: "tag-input kit-input" }, pills, input);
  // These hear a key before the suggestions do.
  input.addEventListener("keydown", handleKey);
  input.addEventListener("input", (event) => {
    // Emptied while an input method composes, the field would get its letters twice.
    if (!(event as InputEvent).isComposing) takeFinished();
  });
  // Makes up for the input events passed over while composing.
  input.addEventListener("compositionend", takeFinished);
  input.addEventListener("blur", takeTyped);
  el.addEventListener("mousedown", (event) => {
    // Only the empty space around the pills counts; buttons and the input handle their own clicks.
    // Without preventDefault the press could take the focus away again.
    if (event.target !== el && event.target !== pills) return;
    event.preventDefault();
    input.focus();
  });
  const typeahead = createTypeahead<TypeaheadEntry>({
    input,
    container: el,
    listLabel: "Tags",
    getEntries: listEntries,
    onSelect: ({ label }, { viaKeyboard }) => {
      change([...tags, ...parseTagListText(label)]);
      if (!viaKeyboard) input.focus();
    },
  });
  show();

  /** What was typed comes first, so that Enter never turns a new tag into a longer one that exists. */
  function listEntries(): TypeaheadEntry[] {
    const typed = parseTagListText(input.value);
    // Leaves out tags already in the list, and those just typed, which would otherwise be offered
    // twice.
    const known = suggestions().filter((tag) => !tags.includes(tag) && !typed.includes(tag));
    return [...typed, ...known].map((tag) =>
      makeTypeaheadEntry({ id: tag, label: tag, keywords: tagToken(tag), kind: "tag" }),
    );
  }

  function handleKey(event: KeyboardEvent): void {
    // While composing, a backspace belongs to the input method.
    if (event.isComposing) return;
    if (event.key === "Backspace" && input.value === "" && tags.length > 0) {
      event.preventDefault();
      change(tags.slice(0, -1));
    }
  }

  function takeFinished(): void {
    // "work" waits, since it may go on; "work," is finished. Then all the text is taken, not just
    // the last word.
    if (endsTag(input.value)) takeTyped();
  }

  function takeTyped(): void {
    const typed = parseTagListText(input.value);
    if (typed.length === 0) return;
    // Emptied before the change is reported: if onChange asks for the value, it finds nothing
    // typed and doesn't take the same words twice. Setting the value fires no input event, so the
    // suggestions are closed by hand.
    input.value = "";
    typeahead.close();
    change([...tags, ...typed]);
  }

  function change(next: readonly string[]): void {
    const unique = [...new Set(next)];
    // Typing a tag that is there already ends here: the field is emptied, but nothing is announced
    // or reported.
    if (unique.length === tags.length && unique.every((tag, index) => tag === tags[index])) return;
    const [before, after] = [tags, unique];
    // The new list is in place before drawing and reporting, so that callers who ask from within
    // onChange see it. Lists are replaced, not altered, so one handed out earlier stays as it was.
    tags = unique;
    show();
    const added = after.filter((tag) => !before.includes(tag));
    const removed = before.filter((tag) => !after.includes(tag));
    announce([...added.map((tag) => `Added ${tag}`), ...removed.map((tag) => `Removed ${tag}`)].join(", "));
    onChange?.(tags);
  }

  // Draws all pills anew, up to the number shown.
  function show(): void {
    input.placeholder = tags.length === 0 ? placeholder : "";
    pills.replaceChildren(
      ...tags.slice(0, shown).map((tag) =>
        buildElement(
          "span",
          { class: "kit-chip tag-input-pill", role: "listitem" },
          tagToken(tag),
          buildElement(
            "button",
            {
              type: "button",
              class: "tag-input-remove",
              "aria-label": `Remove ${tag}`,
              onClick: () => {
                change(tags.filter((other) => other !== tag));
                // Drawing has just removed the button that was pressed, so the focus needs a new
                // place.
                input.focus();
              },
            },
            createIcon("close", 12),
          ),
        ),
      ),
      ...createMoreButton(tags.length - shown, () => {
        // The larger number stays for later drawings, also after setValue.
        shown += VALUES_AT_ONCE;
        show();
      }),
    );
  }

  return {
    el,
    // Not a mere reading: it takes in the typed text and may call onChange.
    getValue() {
      takeTyped();
      return tags;
    },
    // Calls no onChange and announces nothing, and leaves unfinished text in the field.
    setValue(next) {
      tags = [...new Set(next)];
      show();
    },
    focusRange(from = input.value.length, to = from) {
      input.focus();
      input.setSelectionRange(from, to);
    },
    destroy() {
      typeahead.destroy();
      el.remove();
    },
  };
}
