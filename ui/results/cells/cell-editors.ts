import { datedValue, isDayKey } from "../../../shared/day-keys";
import { editorServices } from "../../editor/kit/services";
import { formatTagListText, reparseTagListText } from "../../editor/kit/tag-list";
import type { PropertyEditorHost } from "../../editor/properties/contracts";
import { chosenValue, numberFieldText, textOf } from "../../editor/properties/controls/control";
import { DateInput } from "../../editor/properties/controls/date-input";
import { toInputDate, toInputDateTime, toStoredDateTime, toStoredDay } from "../../editor/properties/date-times";
import { readTypedNumber } from "../../editor/properties/field-values";
import { ListPropertyPicker } from "../../editor/properties/list-property-picker";
import { optionLabel } from "../../editor/properties/option-label";
import { createPropertyControlAdapter } from "../../editor/properties/property-control-adapter";
import { attachInlineCellEditor } from "../../editor/properties/property-editor-host";
import { ReferencePicker } from "../../editor/properties/reference-picker";
import { tellUnsaved, unreadPlace } from "../../editor/properties/unread-value";
import { buildElement } from "../../kit/build-element";
import { createNumberInput } from "../../kit/number-input";
import type { PropertyFieldSpec, PropertyFieldType } from "../../note/properties/field-spec";
import { type PictureVault, uploadImageAsset } from "../../note-actions/image-asset-upload";
import { forgetWords, leaveWords } from "../../note-session/half-typed";
import { placeCaretAtPoint } from "./caret-place";
import "./cells.css";
// The editor of text values is made of the note editor's extensions.
import "../../editor/note-editor/create-editor";

/** What an editor tells of itself. */
export interface CellEditHandlers {
  /** A value to keep. A text is handed over again and again while it is typed. */
  readonly onCommit: (value: unknown) => void;
  /** The editor has closed. Called once. */
  readonly onDetached: () => void;
  /** The person takes back what was typed. Nothing follows. */
  readonly onCancel: () => void;
  /** Tab was pressed in a line that is typed. */
  readonly onTab: (event: KeyboardEvent) => void;
  readonly sourceNoteId?: string;
}

export interface CellEditor {
  /**
   * Ends the edit and keeps what was typed. False when that can't be kept as it is: then it stays to be mended. `isGone` ends
   * it also then, for a cell that goes.
   */
  finish(isGone?: boolean): boolean;
}

export interface CellEditRequest {
  /** The empty element that the editor fills. */
  readonly cell: HTMLElement;
  readonly host: PropertyEditorHost;
  readonly vault: PictureVault;
  readonly field: PropertyFieldSpec;
  readonly value: unknown;
  readonly handlers: CellEditHandlers;
  /** The press that began the edit. */
  readonly press?: MouseEvent | null;
}

const EDITORS: Readonly<Record<PropertyFieldType, (request: CellEditRequest) => CellEditor>> = {
  text: editText,
  wikitext: editText,
  icon: editText,
  number: editNumber,
  date: (request) => editDate(request, false),
  "formatted-date": (request) => editDate(request, false),
  // An event that takes whole days stays one.
  datetime: (request) => editDate(request, !isDayKey(textOf(request.value))),
  select: editChoice,
  "list-select": editOption,
  tags: editTags,
  reference: (request) => editReference(request, "reference"),
  image: (request) => editReference(request, "image"),
  list: editWithControl,
  checkbox: editWithControl,
  calculated: editWithControl,
  repeat: editWithControl,
  "habit-schedule": editWithControl,
};

/** Puts the editor of a value into its cell: the one that fits the property. */
export function createCellEditor(request: CellEditRequest): CellEditor {
  return request.field.key === "title" ? editTitle(request) : EDITORS[request.field.type](request);
}

/** Native fields end once: with a value, or with nothing. */
function nativeEditor(
  { field, value, handlers }: CellEditRequest,
  input: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement,
  /** What was typed, or why it can't be taken. */
  read: () => { readonly value: unknown } | { readonly problem: string },
  /** Whether the focus has gone on to something else than what belongs to the field. */
  isLeft: (event: FocusEvent) => boolean = () => true,
): CellEditor & { readonly cancel: () => void } {
  let isDone = false;
  const { sourceNoteId } = handlers;
  const place = sourceNoteId === undefined ? null : unreadPlace(sourceNoteId, field.key, value);
  const finish = (isGone = !input.isConnected) => {
    if (isDone) return true;
    const taken = read();
    if ("problem" in taken) {
      // The window may be about to close.
      if (place) leaveWords(place, input.value);
      if (!isGone) return false;
      isDone = true;
      tellUnsaved(field, taken.problem, input.value);
      handlers.onCancel();
      return true;
    }
    isDone = true;
    if (place) forgetWords(place);
    handlers.onCommit(taken.value);
    handlers.onDetached();
    return true;
  };
  const cancel = () => {
    if (isDone) return;
    isDone = true;
    if (place) forgetWords(place);
    handlers.onCancel();
  };
  input.classList.add("quimbel-search-cell-input", "nodrag");
  input.addEventListener("blur", ((event: FocusEvent) => void (isLeft(event) && finish())) as EventListener);
  input.addEventListener("keydown", ((event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.isComposing) return;
    if (event.key === "Enter") {
      event.preventDefault();
      finish();
    } else if (event.key === "Escape") {
      event.preventDefault();
      cancel();
    } else if (event.key === "Tab") {
      event.preventDefault();
      handlers.onTab(event);
    }
  }) as EventListener);
  return { finish, cancel };
}

function editTitle(request: CellEditRequest): CellEditor {
  const { cell, value, press } = request;
  const input = buildElement("textarea", {
    rows: 1,
    class: "quimbel-search-title-input",
    "aria-label": "Title",
    spellcheck: "true",
  });
  input.value = textOf(value);
  cell.prepend(input);
  const editor = nativeEditor(request, input, () => ({ value: input.value.replace(/[\r\n]+/g, " ") }));
  input.focus({ preventScroll: true });
  placeCaretAtPoint(input, press);
  return editor;
}

function editNumber(request: CellEditRequest): CellEditor {
  const { cell, field, value } = request;
  const input = createNumberInput(field, { "aria-label": field.label });
  input.value = numberFieldText(value);
  const untouched = input.value;
  cell.append(input);
  const editor = nativeEditor(request, input, () => {
    if (input.value === untouched) return { value };
    const { number, problem } = readTypedNumber(field, input.value);
    input.setCustomValidity(problem ?? "");
    if (problem) input.reportValidity();
    return problem ? { problem } : { value: number };
  });
  input.addEventListener("input", () => input.setCustomValidity(""));
  input.focus({ preventScroll: true });
  input.select();
  return editor;
}

function editDate(request: CellEditRequest, hasTime: boolean): CellEditor {
  const { cell, field, value, press } = request;
  const before = hasTime ? toInputDateTime(datedValue(field.key, value)) : toInputDate(value);
  let isTouched = false;
  const date = new DateInput({
    value: before,
    hasTime,
    format: field,
    // Words, and days that don't exist, can be mended.
    describe: () => (before === "" ? textOf(value) : before),
    onPick() {
      if (!hasTime) editor.finish();
      // Another time may still be wanted behind the day.
      else if (date.take()) request.handlers.onCommit(taken());
    },
    onTake: () => {
      isTouched = true;
    },
    attributes: { class: "", "aria-label": field.label },
  });
  const { element } = date;
  cell.append(element);
  const taken = () => {
    // Who only looked at it leaves it as it is.
    if (!isTouched || (date.value === before && before !== "")) return value;
    return (hasTime ? toStoredDateTime : toStoredDay)(date.value, value);
  };
  const editor = nativeEditor(
    request,
    element,
    () => (date.reportValidity() ? { value: taken() } : { problem: date.understood }),
    (event) => date.isLeft(event),
  );
  element.focus({ preventScroll: true });
  if (press) date.showMonth();
  return editor;
}

function editChoice(request: CellEditRequest): CellEditor {
  const { cell, field, value } = request;
  const { options = [], optionLabels } = field;
  const current = textOf(value);
  const choices = ["", ...options.filter((option) => option !== "")];
  // A value from another program is shown, too: choosing nothing must not change it.
  if (!choices.includes(current)) choices.push(current);
  const select = buildElement(
    "select",
    { "aria-label": field.label },
    choices.map((option) =>
      buildElement("option", { value: option, text: option === "" ? "(none)" : optionLabel(option, optionLabels) }),
    ),
  );
  select.value = current;
  cell.append(select);
  const editor = nativeEditor(request, select, () => ({ value: select.value === current ? value : select.value }));
  select.addEventListener("change", () => editor.finish());
  select.addEventListener("keydown", (event) => {
    // On a closed list these would choose another value, unseen.
    if (!event.key.startsWith("Arrow")) return;
    event.preventDefault();
    showPicker(select);
  });
  select.addEventListener("keyup", (event) => {
    const { key } = event;
    // The open list takes the keys itself. Choosing what was chosen before closes it without a change.
    if (select.matches(":open")) return;
    if (key === "Enter") editor.finish();
    else if (key === "Escape") editor.cancel();
    else if (key === "Tab") request.handlers.onTab(event);
  });
  select.focus({ preventScroll: true });
  showPicker(select);
  return editor;
}

function showPicker(input: HTMLSelectElement): void {
  try {
    input.showPicker();
  } catch {
    // It opens with the next press, or is typed.
  }
}

/** A picker that opens at once and ends with the first choice. */
function pickerEditor({ handlers }: CellEditRequest): {
  readonly choose: (value: unknown) => void;
  /** What was chosen is kept. */
  readonly leave: () => void;
  readonly cancel: () => void;
  readonly isDone: () => boolean;
} {
  let isDone = false;
  const once = (act: () => void) => {
    if (isDone) return;
    isDone = true;
    act();
  };
  return {
    isDone: () => isDone,
    choose: (value) =>
      once(() => {
        handlers.onCommit(value);
        handlers.onDetached();
      }),
    leave: () => once(() => handlers.onDetached()),
    cancel: () => once(() => handlers.onCancel()),
  };
}

function editOption(request: CellEditRequest): CellEditor {
  const { cell, field, value } = request;
  const { options = [], optionLabels, optionColors, optionIcons, onAddOption } = field;
  const end = pickerEditor(request);
  const picker: ListPropertyPicker = new ListPropertyPicker({
    value: textOf(value),
    options,
    ...(optionLabels && { optionLabels }),
    ...(optionColors && { optionColors }),
    ...(optionIcons && { optionIcons }),
    ...(onAddOption && { onAddOption }),
    allowNewOptions: field.allowNewOptions === true,
    ariaLabel: field.label,
    autoOpen: true,
    cancelOnDismiss: true,
    onChange: (next) => {
      picker.destroy();
      end.choose(chosenValue(next, value));
    },
    onCancel: () => {
      picker.destroy();
      end.cancel();
    },
  });
  picker.el.classList.add("quimbel-search-list-property-editor", "nodrag");
  cell.append(picker.el);
  return closing(() => {
    picker.destroy();
    end.cancel();
  });
}

function editReference(request: CellEditRequest, kind: "reference" | "image"): CellEditor {
  const { cell, vault, field, value, handlers } = request;
  const end = pickerEditor(request);
  let isChanged = false;
  // Of several notes each is chosen by itself, and the last choice is the person's to tell.
  const close = () => {
    picker.destroy();
    if (isChanged) end.leave();
    else end.cancel();
  };
  const onUpload = async (file: File) =>
    (await uploadImageAsset(vault, file, { noteId: handlers.sourceNoteId }))?.value;
  const picker: ReferencePicker = new ReferencePicker({
    vault: request.host.vault,
    kind,
    value: Array.isArray(value) && kind === "reference" ? value : textOf(value),
    query: field.referenceQuery || "type:note",
    ariaLabel: field.label || (kind === "image" ? "Image" : "Reference"),
    autoOpen: true,
    cancelOnDismiss: true,
    onChange: (next) => {
      picker.destroy();
      end.choose(chosenValue(next, value));
    },
    onChangeList: (next) => {
      isChanged = true;
      handlers.onCommit(next);
    },
    onCancel: close,
    ...(kind === "image" && { onUpload }),
  });
  picker.el.classList.add("quimbel-search-reference-editor", "nodrag");
  picker.el.classList.toggle("quimbel-search-image-editor", kind === "image");
  cell.append(picker.el);
  return closing(close);
}

function closing(close: () => void): CellEditor {
  return {
    finish() {
      close();
      return true;
    },
  };
}

function editTags(request: CellEditRequest): CellEditor {
  const before = Array.isArray(request.value) ? request.value.map(textOf) : [];
  // The tags are offered while one is typed.
  void editorServices().tags?.()?.loadTagRegistry();
  // Whoever types at once writes the next tag, and not on in the last one.
  const text = before.map((tag) => `${formatTagListText([tag])} `).join("");
  return attachEditor(request, text, (typed) => reparseTagListText(typed, before), { tagInputMode: true });
}

function editText(request: CellEditRequest): CellEditor {
  const text = textOf(request.value);
  return attachEditor(request, text, (typed) => typed, { singleLine: !text.includes("\n") });
}

function attachEditor(
  { cell, host, field, handlers, press }: CellEditRequest,
  text: string,
  read: (text: string) => unknown,
  options: { readonly singleLine?: boolean; readonly tagInputMode?: boolean },
): CellEditor {
  const place = buildElement("div", { class: "quimbel-search-cell-cm nodrag" });
  cell.append(place);
  let isCancelled = false;
  const edit = attachInlineCellEditor(
    host,
    text,
    place,
    {
      label: field.label,
      ...(handlers.sourceNoteId && { sourceNoteId: handlers.sourceNoteId }),
      onCommit: (typed) => handlers.onCommit(read(typed)),
      onCancel: () => {
        isCancelled = true;
      },
      onTab: (event) => {
        handlers.onTab(event);
        return true;
      },
      onDetached: () => (isCancelled ? handlers.onCancel() : handlers.onDetached()),
    },
    press,
    options,
  );
  return {
    finish() {
      edit.detach({ commit: true });
      return true;
    },
  };
}

/** The control that the panel has, too: a list of texts has a field for each. It ends when the focus leaves it. */
function editWithControl(request: CellEditRequest): CellEditor {
  const { cell, host, field, value, handlers } = request;
  const control = createPropertyControlAdapter(cell, field, value, (_, next) => handlers.onCommit(next), {
    host,
    vault: host.vault,
    ariaLabel: field.label,
  });
  let isDone = false;
  const finish = () => {
    if (isDone) return true;
    isDone = true;
    control.commit();
    control.destroy();
    handlers.onDetached();
    return true;
  };
  control.el.classList.add("nodrag");
  control.el.addEventListener("focusout", () =>
    setTimeout(() => {
      if (!control.el.contains(document.activeElement)) finish();
    }),
  );
  control.el.addEventListener("keydown", (event) => {
    event.stopPropagation();
    if (event.key === "Escape") finish();
  });
  control.focus();
  return { finish };
}
