/*
 * Builds a popover of radio options with a file picker below them and reports each choice through
 * the callbacks in its options. Scope and modes are read once on opening and nothing is drawn anew
 * afterwards, so the caller has to apply a choice and open the picker again to show other options.
 * Choosing a specific file takes two steps: the radio reports the scope and reveals the file
 * picker, then the picker reports the file.
 */
import type { ContextScope } from "../../../ui/ai/assistant/contracts";
import { ReferencePicker } from "../../../ui/editor/properties/reference-picker";
import { buildElement } from "../../../ui/kit/build-element";
import { openPopover, type PopoverHandle } from "../../../ui/kit/popover";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";

export interface ContextPickerOptions {
  readonly vault: VaultDataLayer;
  readonly anchor: HTMLElement;
  /**
   * Groups the radios, so that the browser unchecks the others when one is chosen.
   */
  readonly name: string;
  readonly scope: ContextScope;
  readonly webOnly: boolean;
  readonly chatOnly: boolean;
  /** `keepsPicker`: the person goes on choosing. */
  setScope(webOnly: boolean, scope: ContextScope, keepsPicker?: boolean): void;
  chooseFile(fileId: string): void;
  onClose(): void;
}

/** Lets the person choose what the assistant may know. */
export function openContextPicker(options: ContextPickerOptions): PopoverHandle {
  const { scope, webOnly, chatOnly } = options;
  // Only the options without a document replace the scope with this. Web only hands back the scope
  // it was given, so an attached file stays known.
  const none: ContextScope = { type: "none" };
  const files = new ReferencePicker({
    vault: options.vault,
    value: scope.type === "file" ? scope.fileId : "",
    ariaLabel: "Assistant context file",
    showPaths: true,
    // `popover` gets its value further down, so this must not run before `openPopover` has
    // returned. A change that comes after closing is dropped.
    onChange: (fileId) => {
      if (!popover.isClosed()) options.chooseFile(fileId);
    },
  });
  const fileSection = buildElement(
    "div",
    { class: "ai-picker-file", hidden: webOnly || scope.type !== "file" },
    files.el,
  );
  // Setting `checked` from code fires no change event, so `choose` runs only when the person picks
  // an option.
  const option = (label: string, hint: string, checked: boolean, choose: () => void) => {
    const radio = buildElement("input", { type: "radio", name: options.name, onChange: choose });
    radio.checked = checked;
    return buildElement(
      "label",
      { class: "kit-check" },
      radio,
      buildElement("span", null, label, hint && buildElement("span", { class: "ai-picker-hint", text: ` — ${hint}` })),
    );
  };
  // The section has to be visible before the popover is placed again, since it changes the height,
  // and before anything in it can take the focus. With no file attached yet, the list opens at
  // once.
  const chooseFileOption = () => {
    options.setScope(false, scope, true);
    fileSection.hidden = false;
    popover.reposition();
    if (scope.type === "file") files.el.focus();
    else files.open();
  };
  const hasNone = scope.type === "none";
  const popover = openPopover(
    {
      anchor: options.anchor,
      label: "Context",
      class: "ai-picker",
      onClose: () => {
        files.destroy();
        options.onClose();
      },
    },
    buildElement("h2", { class: "ai-picker-title", text: "Context" }),
    ...(chatOnly
      ? [option("Chat only", "No attached document · No tools", hasNone, () => options.setScope(false, none))]
      : [
          option("Vault assistant", "No attached document", !webOnly && hasNone, () => options.setScope(false, none)),
          option("Web only", "Vault reads off · Can save new notes", webOnly, () => options.setScope(true, scope)),
        ]),
    option("Specific file", "", !webOnly && !hasNone, chooseFileOption),
    fileSection,
    ...(chatOnly
      ? [buildElement("p", { class: "ai-picker-hint", text: "The on-device model has no tools and no web research." })]
      : []),
  );
  // In chat-only mode with web only set and a file in scope, no radio is checked, hence the `?.`.
  popover.element.querySelector<HTMLElement>("input:checked")?.focus();
  return popover;
}
