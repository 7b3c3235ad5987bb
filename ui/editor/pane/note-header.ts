import { messageOf } from "../../../shared/error-message";
import { jsonEqual } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import type { ColorPair } from "../../note/properties/definition";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import { isNested } from "../../note/properties/value-text";
import type { FrontmatterValue } from "../../note/text/records";
import { BUILTIN_VALUE_COLORS } from "../../note/types/builtins";
import type { HeaderOptions, ResolvedNoteType } from "../../note/types/note-type";
import type { PropertyPort, PropertySnapshot, PropertyWriteOptions } from "../kit/contracts/property-port";
import { PropertyPortError } from "../kit/property-port";
import type { PropertyControlOptions, PropertyEditorHost } from "../properties/contracts";
import { textOf } from "../properties/controls/control";
import { createPropertyControlAdapter } from "../properties/property-control-adapter";
import { attachInlineCellEditor } from "../properties/property-editor-host";
import "./note-header.css";

type Values = PropertySnapshot["values"];
type HeaderProperty = HeaderOptions & { readonly key: string };

/** What a feature adds to the headers of its own type of note. */
export interface HeaderDomain {
  colors?(key: string, value: unknown, values: Values): ColorPair | null | undefined;
  /** True when it has written the value itself. */
  interceptWrite?(key: string, value: unknown, values: Values): boolean | Promise<boolean>;
}

export interface NoteHeaderOptions {
  readonly getPort: () => PropertyPort | null;
  readonly resolveType: (type: string) => Pick<ResolvedNoteType, "headerProperties"> | null;
  readonly host: PropertyEditorHost;
  readonly noteId: string;
  readonly getDomain?: (type: string) => HeaderDomain | null;
  readonly controls?: Pick<
    PropertyControlOptions,
    "onEditRepeat" | "onEditHabitSchedule" | "onUploadImage" | "onHoverWikilink"
  >;
  readonly onError: (message: string) => void;
  /** Goes on with a value that isn't in the note, since somebody else has changed that or its file can't be written. */
  readonly onUnwritten: (key: string, value: FrontmatterValue, reason: "changed-elsewhere" | "failed") => void;
}

export interface NoteHeader {
  readonly el: HTMLElement;
  refresh(): void;
  destroy(): void;
}

/** One property in the header, drawn anew only when something about it has changed. */
interface Entry {
  readonly element: HTMLElement;
  readonly signature: string;
  isEditing(): boolean;
  focus(): void;
  cleanUp(): void;
}

interface ShownProperty {
  readonly property: HeaderProperty;
  readonly field: PropertyFieldSpec;
  readonly label: string;
  readonly value: FrontmatterValue | undefined;
  readonly colors: ColorPair | null;
  readonly isBlock: boolean;
  readonly signature: string;
}

const DEFAULT_LINES = 4;
const MAX_EXPANDED = 200;
/** The blocks that were unfolded, of all notes of the window. */
const expandedBlocks = new Set<string>();

/** The properties that a note's type puts above the text: short ones as chips, long ones as blocks. */
export function createNoteHeader(options: NoteHeaderOptions): NoteHeader {
  const { getPort, noteId } = options;
  const chips = buildElement("div", { class: "note-header-chips" });
  const blocks = buildElement("div", { class: "note-header-blocks" });
  const el = buildElement("div", { class: "note-header", hidden: true }, chips, blocks);
  const entries = new Map<string, Entry>();
  let isDestroyed = false;

  function refresh(): void {
    if (isDestroyed) return;
    const port = getPort();
    const shown = port ? listShown(port) : [];
    const keys = new Set(shown.map(({ field }) => field.key));
    for (const [key, entry] of entries) {
      if (keys.has(key) || entry.isEditing()) continue;
      entry.cleanUp();
      entries.delete(key);
    }
    // Who has just chosen a value by keyboard goes on from there.
    const focused = [...entries].find(([, { element }]) => element.contains(document.activeElement))?.[0];
    const inChips: HTMLElement[] = [];
    const inBlocks: HTMLElement[] = [];
    for (const property of shown) {
      const { key } = property.field;
      let entry = entries.get(key);
      if (!entry || (entry.signature !== property.signature && !entry.isEditing())) {
        entry?.cleanUp();
        entry = fieldKindOf(property.field).isText ? createTextEntry(property) : createChip(property);
        entries.set(key, entry);
      }
      (property.isBlock ? inBlocks : inChips).push(entry.element);
    }
    setChildren(chips, inChips);
    setChildren(blocks, inBlocks);
    el.hidden = inChips.length + inBlocks.length === 0;
    const wanted = focused === undefined ? undefined : entries.get(focused);
    if (wanted && !wanted.element.contains(document.activeElement)) wanted.focus();
  }

  function listShown(port: PropertyPort): ShownProperty[] {
    const { values } = port.snapshot();
    const type = typeOf(values);
    const domain = options.getDomain?.(type);
    return (options.resolveType(type)?.headerProperties ?? []).flatMap((property: HeaderProperty) => {
      const field = port.resolve(property.key);
      if (!field || field.hidden) return [];
      const value = port.get(property.key);
      const { isChoice, isText } = fieldKindOf(field);
      const colors =
        domain?.colors?.(property.key, value, values) ??
        (isChoice && typeof value === "string"
          ? (field.optionColors?.[value] ?? BUILTIN_VALUE_COLORS[property.key]?.[value])
          : null) ??
        null;
      const label = property.headerLabel || field.label || property.key;
      const isBlock = isText === true && property.headerDisplay === "block";
      const signature = JSON.stringify([property, field, colors, value]);
      return [{ property, field, label, value, colors, isBlock, signature }];
    });
  }

  function createChip({ property, field, label, value, colors, signature }: ShownProperty): Entry {
    const isEmpty = value === undefined || value === null || value === "";
    const { isChoice, values, hasItems } = fieldKindOf(field);
    // Their words say what is missing, as "Does not repeat".
    const isSelfExplaining = isChoice || values === null;
    const valueEl = buildElement("span", { class: "note-header-value" });
    const isLabelled = showsLabel(property, field) || (isEmpty && !isSelfExplaining);
    const element = buildElement(
      "span",
      { class: `note-header-chip${colors ? " note-header-chip--colored" : ""}`, "data-property-key": field.key },
      isLabelled && buildElement("span", { class: "note-header-label", text: label }),
      valueEl,
    );
    // "Medium" alone doesn't tell what is.
    if (!isLabelled) element.dataset.tooltip = label;
    if (colors?.bg) element.style.setProperty("--note-header-chip-bg", colors.bg);
    if (colors?.color) element.style.setProperty("--note-header-chip-fg", colors.color);
    const port = getPort();
    const expected = port ? { revision: port.snapshot().revision, value: port.get(field.key) } : undefined;
    const control = createPropertyControlAdapter(
      valueEl,
      field,
      value,
      (key, next) => void write(key ?? field.key, next as FrontmatterValue, expected),
      {
        ...options.controls,
        renderer: "inline",
        host: options.host,
        sourceNoteId: noteId,
        ariaLabel: label,
        readOnly: field.readOnly,
      },
    );
    // Items of a list are written one by one. What else came meanwhile shows once the list is left.
    if (hasItems) valueEl.addEventListener("focusout", () => setTimeout(refresh));
    return {
      element,
      signature,
      // A control that is being used stays: what was typed there is told with its own change.
      isEditing: () =>
        valueEl.contains(document.activeElement) && valueEl.querySelector(".cm-editor, .prop-list") !== null,
      focus: () => control.focus(),
      cleanUp: () => control.destroy(),
    };
  }

  function createTextEntry({ property, field, label, value, isBlock, signature }: ShownProperty): Entry {
    const text = textOf(value);
    const blockKey = `${noteId}\0${field.key}`;
    const textEl = buildElement("div", { class: `note-header-text${text === "" ? " note-header-text--empty" : ""}` });
    const more = buildElement("button", { type: "button", class: "note-header-more", hidden: true });
    const element = buildElement(
      "div",
      {
        class: isBlock ? "note-header-block" : "note-header-chip note-header-chip--text",
        "data-property-key": field.key,
      },
      (isBlock || showsLabel(property, field)) && buildElement("span", { class: "note-header-label", text: label }),
      textEl,
    );
    const placeholder = `Add ${label.toLowerCase()}`;
    let isEditing = false;
    let isGone = false;

    const display =
      field.readOnly || isNested(value)
        ? buildElement("div", { class: "note-header-text-display", text })
        : buildElement("button", {
            type: "button",
            class: "note-header-text-display",
            "aria-label": `Edit ${label}`,
            text: text || placeholder,
            onClick: edit,
          });
    showText();

    function showText(): void {
      textEl.classList.remove("note-header-text--editing");
      textEl.replaceChildren(display);
      if (!isBlock) return;
      display.style.setProperty("--note-header-lines", String(property.headerMaxLines ?? DEFAULT_LINES));
      element.append(more);
      showFold();
      requestAnimationFrame(() => {
        if (!isDestroyed && !isGone && more.isConnected) showFold();
      });
    }

    function showFold(): void {
      const isExpanded = expandedBlocks.has(blockKey);
      display.classList.toggle("note-header-text-display--clamped", !isExpanded);
      more.hidden = !isExpanded && display.scrollHeight <= display.clientHeight + 1;
      more.textContent = isExpanded ? "Show less" : "Show more";
    }

    more.addEventListener("click", () => {
      if (!expandedBlocks.delete(blockKey)) {
        expandedBlocks.add(blockKey);
        const [oldest] = expandedBlocks;
        if (expandedBlocks.size > MAX_EXPANDED && oldest !== undefined) expandedBlocks.delete(oldest);
      }
      showFold();
    });

    function edit(event: MouseEvent): void {
      const port = getPort();
      if (!port || isEditing) return;
      isEditing = true;
      more.remove();
      const editorEl = buildElement("div", { class: "note-header-editor" });
      textEl.replaceChildren(editorEl);
      textEl.classList.add("note-header-text--editing");
      const expected = { revision: port.snapshot().revision, value: port.get(field.key) };
      attachInlineCellEditor(
        options.host,
        text,
        editorEl,
        {
          sourceNoteId: noteId,
          propertyPort: port,
          onCommit(next: string) {
            display.textContent = next || placeholder;
            void write(field.key, next, expected);
          },
          onDetached() {
            isEditing = false;
            if (isGone) return;
            showText();
            refresh();
          },
        },
        event,
        { singleLine: false, blockMarkdown: true },
      );
    }

    return {
      element,
      signature,
      isEditing: () => isEditing,
      focus: () => display.focus(),
      cleanUp() {
        isGone = true;
        if (isEditing) options.host.detach();
      },
    };
  }

  async function write(
    key: string,
    value: FrontmatterValue,
    expected?: PropertyWriteOptions["expected"],
  ): Promise<void> {
    const port = getPort();
    // While another value is on its way, the one from before it is a change, too.
    if (!port || (!port.pending(key) && jsonEqual(port.get(key), value))) return;
    const { values } = port.snapshot();
    const isTaken = options.getDomain?.(typeOf(values))?.interceptWrite?.(key, value, values);
    // What is handed over while the pane closes must be on its way before the port is released: no needless wait here.
    if (isTaken !== undefined && (await isTaken)) return;
    const result = await port.write(key, value, { source: "inline", ...(expected && { expected }) });
    if (result.status === "written") {
      const entry = result.occurrence && entries.get(key);
      if (entry) {
        // The control shows what was chosen, and the note may never have held that.
        entries.set(key, { ...entry, signature: "" });
        refresh();
      }
      return;
    }
    if (result.status === "conflict") options.onUnwritten(key, value, "changed-elsewhere");
    else if (result.error instanceof PropertyPortError) options.onError(messageOf(result.error));
    else options.onUnwritten(key, value, "failed");
  }

  return {
    el,
    refresh,
    destroy() {
      isDestroyed = true;
      for (const entry of entries.values()) entry.cleanUp();
      entries.clear();
      el.remove();
    },
  };
}

function typeOf({ type }: Values): string {
  return typeof type === "string" && type !== "" ? type : "note";
}

function showsLabel({ headerShowLabel }: HeaderProperty, field: PropertyFieldSpec): boolean {
  return headerShowLabel ?? !fieldKindOf(field).isChoice;
}

/** Moving a child takes the focus from it, so those that stand right stay. */
function setChildren(parent: HTMLElement, children: readonly HTMLElement[]): void {
  const isSame =
    parent.children.length === children.length && children.every((child, i) => parent.children[i] === child);
  if (!isSame) parent.replaceChildren(...children);
}
