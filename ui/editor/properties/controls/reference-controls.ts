/*
 * Builds the controls for references and images around one `ReferencePicker`. The picker is never
 * given another value: `update` replaces it with a new one.
 */
import { ReferencePicker } from "../reference-picker";
import { type ControlRequest, type CreateControl, chosenValue, type PropertyControl, textOf } from "./control";

export const createReferenceControl: CreateControl = (request) => createPickerControl(request, "reference");
export const createImageControl: CreateControl = (request) => createPickerControl(request, "image");

function createPickerControl(request: ControlRequest, kind: "reference" | "image"): PropertyControl {
  const { container, field, options, name, onChange } = request;
  const { onHoverWikilink, onUploadImage } = options;
  let picker = build(request.value);

  function build(value: unknown): ReferencePicker {
    const created = new ReferencePicker({
      vault: options.vault,
      kind,
      value: Array.isArray(value) && kind === "reference" ? value : textOf(value),
      ariaLabel: name,
      // Compares with the value this picker was built for. An image property holding ["a.png",
      // "b.png"] shows "a.png; b.png"; choosing that same text hands back the list, not the text.
      onChange: (next) => onChange(chosenValue(next, value)),
      onChangeList: onChange,
      onCancel: () => options.onCancel?.(),
      ...(field.referenceQuery && { query: field.referenceQuery }),
      ...(onHoverWikilink && { onHoverWikilink }),
      ...(onUploadImage && { onUpload: onUploadImage }),
    });
    container.append(created.el);
    return created;
  }

  function remove(): void {
    picker.destroy();
    picker.el.remove();
  }

  return {
    update(value) {
      // The write that a choice began comes back here; the focus stays on the field.
      if (textOf(value) === picker.getValue()) return;
      // Has to be asked before `remove`, because an element that leaves the page loses the focus.
      const hadFocus = picker.el.contains(document.activeElement);
      remove();
      picker = build(value);
      if (hadFocus) picker.el.focus();
    },
    // Reads `picker` at the call, so it reaches the current one after a replacement.
    focus: () => picker.el.focus(),
    destroy: remove,
  };
}
