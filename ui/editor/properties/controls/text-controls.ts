/*
 * Makes the controls for free text and for tags, each in two forms: a plain input for the inline
 * and creation renderers, and a richer field otherwise. The plain forms leave commit, cancel and
 * composition to createTypedInput and supply only how a value is shown and how typed text is
 * taken. The richer ones wrap a property field or a tag input, and the one for tags also loads
 * suggestions when it gets focus.
 */
import { buildElement } from "../../../kit/build-element";
import { keepTyping } from "../../../kit/keep-typing";
import { editorServices } from "../../kit/services";
import { createTagInput } from "../../kit/tag-input";
import { formatTagListText, parseTagListText, reparseTagListText } from "../../kit/tag-list";
import { createPropertyField } from "../property-field";
import { type CreateControl, chosenValue, textOf } from "./control";
import { createTypedInput } from "./typed-input";

/** Text that shows as Markdown in a row of its own; within a line of text it is a plain field. */
export const createTextControl: CreateControl = (request) => {
  const { container, field, value, onChange, options, name } = request;
  if (options.renderer === "inline" || options.renderer === "creation") return createPlainText(request);
  // The last value handed in from outside, not the last one typed. A commit passes it to
  // chosenValue along with the text, so update has to refresh it.
  let held = value;
  const textField = createPropertyField({
    host: options.host!,
    value,
    placeholder: field.placeholder,
    singleLine: true,
    ytext: options.getYText?.(field.key) ?? null,
    sourceNoteId: options.sourceNoteId,
    ariaLabel: name,
    onHoverWikilink: options.onHoverWikilink,
    // Whoever takes back what was typed leaves a property that wasn't there away.
    onCommit: (text) => onChange(chosenValue(text, held)),
    onCancel: options.onCancel,
  });
  container.append(textField.el);
  return {
    update(next) {
      held = next;
      textField.setValue(next);
    },
    focus: () => textField.el.focus(),
    focusRange: (from, to) => textField.focusRange(from, to),
    destroy: () => textField.destroy(),
  };
};

/** A plain field for a text. With several lines, it has as many. */
const createPlainText: CreateControl = (request) => {
  const { options, onChange } = request;
  // A single-line input can't hold line breaks, so a text such as "a\nb" needs a textarea.
  const hasLines = (value: unknown) => textOf(value).includes("\n");
  const create = (value: unknown) => {
    const input = hasLines(value) ? createTextArea(request) : createInput(request, "prop-inline-text-input");
    // Plain text is never refused: returning it unchanged makes it the committed text of the typed
    // input.
    const take = (text: string) => {
      onChange(text);
      return text;
    };
    return { input, control: createTypedInput({ input, value, options, show: textOf, take }) };
  };
  // Replaced as a pair when the element changes. The functions below look control up at each call,
  // so they reach the current one and not the first.
  let { input, control } = create(request.value);
  return {
    update(value) {
      const isArea = input.tagName === "TEXTAREA";
      // The element is swapped only when it no longer suits the value and doesn't have the focus.
      // Going from "a" to "a\nb" rebuilds an idle input as a textarea, but someone who is in it
      // keeps the element and the caret.
      if (hasLines(value) === isArea || document.activeElement === input) return control.update(value);
      control.destroy();
      ({ input, control } = create(value));
    },
    commit: () => control.commit?.(),
    isComposing: () => control.isComposing?.() ?? false,
    focus: () => control.focus(),
    destroy: () => control.destroy(),
  };
};

export const createTagsControl: CreateControl = (request) => {
  const { container, field, value, onChange, options } = request;
  const placeholder = field.placeholder || "Add tags...";
  if (options.renderer === "inline" || options.renderer === "creation") {
    const input = createInput(request, "prop-inline-tags-input", placeholder);
    let tags: string[] = [];
    return createTypedInput({
      input,
      value,
      options,
      show(next) {
        // Runs once while createTypedInput is being set up, so the list is filled before any take.
        // It also runs for a change from elsewhere during typing, and the next take then compares
        // with the newer list.
        tags = tagsOf(next);
        return formatTagListText(tags);
      },
      take(text) {
        tags = reparseTagListText(text, tags);
        onChange(tags);
        // The field goes on to show the list as it was understood, not the text as it was typed.
        return formatTagListText(tags);
      },
    });
  }
  // Empty until the first count arrives. The tag input asks through a function, so assigning a new
  // list is enough.
  let known: readonly string[] = [];
  const tagInput = createTagInput({
    value: tagsOf(value),
    placeholder,
    onChange: (tags) => onChange([...tags]),
    suggestions: () => known,
  });
  let loading: Promise<void> | undefined;
  tagInput.el.addEventListener("focusin", () => {
    // Counted again on each focus, so new tags turn up. Without a tag service there is nothing to
    // wait for, and keys pass as usual.
    const counting = editorServices().tags?.()?.listTagsWithCounts();
    // A failed count is swallowed here: the suggestions known before stay, and the wait still
    // ends.
    const done = counting?.then(
      (counts) => {
        known = counts.map(({ tag }) => tag);
        // They are offered for what was typed meanwhile, too.
        const input = tagInput.el.querySelector("input");
        if (input?.value) input.dispatchEvent(new Event("input"));
      },
      () => {},
    );
    loading = done;
    void done?.then(() => {
      // An older count that finishes late must not clear the wait for a newer one.
      if (loading === done) loading = undefined;
    });
  });
  // Whoever goes down the list before it has come means what will stand there, and so does the Enter after it.
  tagInput.el.addEventListener(
    "keydown",
    (event) => {
      const { key, target } = event;
      const isInList = target instanceof HTMLInputElement && target.value !== "";
      if (!loading || !isInList || key !== "ArrowDown" || event.isComposing) return;
      event.preventDefault();
      // This listener runs in the capture phase, so the key stops before it gets to the input,
      // where it would act on a list that hasn't come.
      event.stopPropagation();
      const handOverTyping = keepTyping();
      void loading.then(() => {
        // The clearing of loading was registered first and has run by now, so the repeated key
        // isn't held again unless a newer count has begun. Typing is handed over only afterwards,
        // which keeps an Enter behind the arrow.
        target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
        handOverTyping(true);
      });
    },
    { capture: true },
  );
  container.append(tagInput.el);
  return {
    commit: () => void tagInput.getValue(),
    update: (tags) => tagInput.setValue(tagsOf(tags)),
    focus: () => tagInput.focusRange(),
    focusRange: (from, to) => tagInput.focusRange(from, to),
    destroy: () => tagInput.destroy(),
  };
};

function tagsOf(value: unknown): string[] {
  // Items of an array are made strings but not split, so [2024, "a"] gives "2024" and "a".
  // Anything else goes through the parser.
  return Array.isArray(value) ? value.map(String) : parseTagListText(value);
}

/** As high as its text has lines, which an input would run together. */
function createTextArea({ container, field, name }: Parameters<CreateControl>[0]): HTMLTextAreaElement {
  const { placeholder } = field;
  const area = buildElement("textarea", { class: "prop-inline-text-input", rows: 1, placeholder, "aria-label": name });
  container.append(area);
  return area;
}

function createInput(
  { container, field, name }: Parameters<CreateControl>[0],
  className: string,
  placeholder = field.placeholder,
): HTMLInputElement {
  const input = buildElement("input", { type: "text", class: className, placeholder, "aria-label": name });
  container.append(input);
  return input;
}
