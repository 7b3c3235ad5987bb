/*
 * Shows the properties that a note's type wants in its header, and writes changes to them through
 * the note's property port. A refresh reads the port, describes what is to be shown, and keeps the
 * entry of a key while its signature is the same or it is in use, so that focus and half-typed
 * text survive. Chips use a property control, and texts open an inline editor in the shared host.
 * Both end in Header.write, where the domain of the note's type may take the value first. The
 * header stays hidden until refresh is called.
 */
import { messageOf } from "../../../shared/error-message";
import { jsonEqual } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import type { ColorPair } from "../../note/properties/definition";
import { isPolicyManagedKey } from "../../note/properties/field-class";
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
import { lookOfFields } from "../properties/field-values";
import { createPropertyControlAdapter } from "../properties/property-control-adapter";
import { attachInlineCellEditor } from "../properties/property-editor-host";
import "./note-header.css";

type Values = PropertySnapshot["values"];
type HeaderProperty = HeaderOptions & { readonly key: string };

/** What a feature adds to the headers of its own type of note. */
export interface HeaderDomain {
  /**
   * Null and undefined both leave the choice to the colors of the field's options.
   */
  colors?(key: string, value: unknown, values: Values): ColorPair | null | undefined;
  /** True when it has written the value itself. */
  interceptWrite?(key: string, value: unknown, values: Values): boolean | Promise<boolean>;
}

export interface NoteHeaderOptions {
  /**
   * Asked again at each use. Null empties the header on a refresh and lets a write come to
   * nothing.
   */
  readonly getPort: () => PropertyPort | null;
  readonly resolveType: (type: string) => Pick<ResolvedNoteType, "headerProperties"> | null;
  readonly host: PropertyEditorHost;
  readonly noteId: string;
  /** Whether nobody may change the note here. */
  readonly isReadOnly?: () => boolean;
  readonly getDomain?: (type: string) => HeaderDomain | null;
  readonly controls: Pick<
    PropertyControlOptions,
    "vault" | "onEditRepeat" | "onEditHabitSchedule" | "onUploadImage" | "onHoverWikilink"
  >;
  readonly onError: (message: string) => void;
  /** Goes on with a value that isn't in the note, since somebody else has changed that or its file can't be written. */
  readonly onUnwritten: (
    key: string,
    value: FrontmatterValue | undefined,
    reason: "changed-elsewhere" | "failed",
  ) => void;
}

export interface NoteHeader {
  readonly el: HTMLElement;
  refresh(): void;
  destroy(): void;
}

/** One property in the header, drawn anew only when something about it has changed. */
interface Entry {
  readonly element: HTMLElement;
  /**
   * Stands for how the property looked when it was drawn. Another one at the next refresh means a
   * new drawing.
   */
  signature: string;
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
/**
 * Bounds the set below, which outlives the headers.
 */
const MAX_EXPANDED = 200;
/** The blocks that were unfolded, of all notes of the window. */
const expandedBlocks = new Set<string>();

/** The properties that a note's type puts above the text: short ones as chips, long ones as blocks. */
export function createNoteHeader(options: NoteHeaderOptions): NoteHeader {
  return new Header(options);
}

class Header implements NoteHeader {
  private readonly chips = buildElement("div", { class: "note-header-chips" });
  private readonly blocks = buildElement("div", { class: "note-header-blocks" });
  readonly el = buildElement("div", { class: "note-header", hidden: true }, this.chips, this.blocks);
  private readonly entries = new Map<string, Entry>();
  private isDestroyed = false;

  constructor(private readonly options: NoteHeaderOptions) {}

  destroy(): void {
    // Set first, because cleaning up can write a last value and so lead back to refresh.
    this.isDestroyed = true;
    for (const entry of this.entries.values()) entry.cleanUp();
    this.entries.clear();
    this.el.remove();
  }

  refresh(): void {
    if (this.isDestroyed) return;
    const port = this.options.getPort();
    const shown = port ? this.listShown(port) : [];
    const keys = new Set(shown.map(({ field }) => field.key));
    // Entries of properties that are gone go first, except one in which somebody is still writing.
    for (const [key, entry] of this.entries) {
      if (keys.has(key) || entry.isEditing()) continue;
      entry.cleanUp();
      this.entries.delete(key);
    }
    // Who has just chosen a value by keyboard goes on from there.
    const focused = [...this.entries].find(([, { element }]) => element.contains(document.activeElement))?.[0];
    const inChips: HTMLElement[] = [];
    const inBlocks: HTMLElement[] = [];
    for (const property of shown) {
      const { key } = property.field;
      let entry = this.entries.get(key);
      // An entry in use keeps its old signature, so the difference is still found at the first
      // refresh after it is left.
      if (!entry || (entry.signature !== property.signature && !entry.isEditing())) {
        entry?.cleanUp();
        entry = fieldKindOf(property.field).isText
          ? new TextEntry(property, this.options, this)
          : this.createChip(property);
        this.entries.set(key, entry);
      }
      (property.isBlock ? inBlocks : inChips).push(entry.element);
    }
    setChildren(this.chips, inChips);
    setChildren(this.blocks, inBlocks);
    this.el.hidden = inChips.length + inBlocks.length === 0;
    // Looked up again by key, since the entry that had the focus may have been replaced above.
    const wanted = focused === undefined ? undefined : this.entries.get(focused);
    if (wanted && !wanted.element.contains(document.activeElement)) wanted.focus();
  }

  private listShown(port: PropertyPort): ShownProperty[] {
    const { values } = port.snapshot();
    // The type is read from the values at each refresh, so a note that changes its type gets the
    // properties of the new one.
    const type = typeOf(values);
    const domain = this.options.getDomain?.(type);
    return (this.options.resolveType(type)?.headerProperties ?? []).flatMap((property: HeaderProperty) => {
      const given = port.resolve(property.key);
      if (!given || given.hidden) return [];
      const value = port.get(property.key);
      // What a calendar keeps can't be changed here. Without a value it would be an empty label
      // with nothing to do, so it is left out.
      const isCalendars = isPolicyManagedKey(property.key, values);
      if (isCalendars && (value ?? "") === "") return [];
      // A copy, as the definition belongs to the port.
      const field = isCalendars || this.options.isReadOnly?.() ? { ...given, readOnly: true } : given;
      const { isChoice, isText } = fieldKindOf(field);
      // The first that is there wins: the domain's color, then that of the field's option, then
      // the builtin one. Options are looked at only for a choice whose value is a text.
      const colors =
        domain?.colors?.(property.key, value, values) ??
        (isChoice && typeof value === "string"
          ? (field.optionColors?.[value] ?? BUILTIN_VALUE_COLORS[property.key]?.[value])
          : null) ??
        null;
      const label = property.headerLabel || field.label || property.key;
      // Only a text can be a block. Any other kind stays a chip, whatever its display says.
      const isBlock = isText === true && property.headerDisplay === "block";
      // Everything that changes the drawing must go in here, or a refresh would keep the old one.
      const signature = lookOfFields(property, field, colors, value);
      return [{ property, field, label, value, colors, isBlock, signature }];
    });
  }

  private createChip({ property, field, label, value, colors, signature }: ShownProperty): Entry {
    const isEmpty = value === undefined || value === null || value === "";
    const { isChoice, values, hasItems } = fieldKindOf(field);
    // Their words say what is missing, as "Does not repeat".
    const isSelfExplaining = isChoice || values === null;
    const valueEl = buildElement("span", { class: "note-header-value" });
    // An empty value brings the label back even where the type hides it, unless the control has
    // words of its own for it.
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
    const port = this.options.getPort();
    // Taken when the chip is drawn, not when it writes. The port can then compare with what the
    // user saw, and not with a value that came later.
    const expected = port ? { revision: port.snapshot().revision, value: port.get(field.key) } : undefined;
    const control = createPropertyControlAdapter(
      valueEl,
      field,
      value,
      (key, next) => void this.write(key ?? field.key, next as FrontmatterValue, expected),
      {
        ...this.options.controls,
        renderer: "inline",
        host: this.options.host,
        sourceNoteId: this.options.noteId,
        ariaLabel: label,
        readOnly: field.readOnly,
      },
    );
    // Items of a list are written one by one. What else came meanwhile shows once the list is left.
    if (hasItems) valueEl.addEventListener("focusout", () => setTimeout(() => this.refresh()));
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

  /**
   * Chips and texts both write through here. A value that the note already holds isn't written
   * again.
   */
  async write(
    key: string,
    value: FrontmatterValue | undefined,
    expected?: PropertyWriteOptions["expected"],
  ): Promise<void> {
    const port = this.options.getPort();
    // While another value is on its way, the one from before it is a change, too.
    if (!port || (!port.pending(key) && jsonEqual(port.get(key), value))) return;
    const { values } = port.snapshot();
    // Stays undefined without a domain that intercepts, and the write to the port then starts in
    // the same turn as the call.
    const isTaken = this.options.getDomain?.(typeOf(values))?.interceptWrite?.(key, value, values);
    // What is handed over while the pane closes must be on its way before the port is released: no needless wait here.
    if (isTaken !== undefined && (await isTaken)) return;
    const result = await port.write(key, value, { source: "inline", ...(expected && { expected }) });
    if (result.status === "written") {
      const entry = result.occurrence && this.entries.get(key);
      if (entry) {
        // The control shows what was chosen, and the note may never have held that.
        entry.signature = "";
        this.refresh();
      }
      return;
    }
    // After a conflict or a failed file the value itself is handed on, so that it isn't lost. An
    // error of the port's own kind is only told as a message.
    if (result.status === "conflict") this.options.onUnwritten(key, value, "changed-elsewhere");
    else if (result.error instanceof PropertyPortError) this.options.onError(messageOf(result.error));
    else this.options.onUnwritten(key, value, "failed");
  }
}

/** A text in the header, which a press lets one write in. A long one is folded. */
class TextEntry implements Entry {
  readonly element: HTMLElement;
  signature: string;
  private readonly text: string;
  private readonly placeholder: string;
  private readonly blockKey: string;
  private readonly textEl: HTMLElement;
  private readonly display: HTMLElement;
  private readonly more = buildElement("button", {
    type: "button",
    class: "note-header-more",
    hidden: true,
    onClick: () => this.toggleFold(),
  });
  private isInUse = false;
  private isGone = false;

  constructor(
    private readonly shown: ShownProperty,
    private readonly options: NoteHeaderOptions,
    private readonly header: Pick<Header, "refresh" | "write">,
  ) {
    const { property, field, label, value, isBlock } = shown;
    this.signature = shown.signature;
    this.text = textOf(value);
    this.placeholder = `Add ${label.toLowerCase()}`;
    // The zero character keeps id and key apart: "a" with "bc" and "ab" with "c" would otherwise
    // share one fold.
    this.blockKey = `${options.noteId}\0${field.key}`;
    const emptyClass = this.text === "" ? " note-header-text--empty" : "";
    this.textEl = buildElement("div", { class: `note-header-text${emptyClass}` });
    this.element = buildElement(
      "div",
      {
        class: isBlock ? "note-header-block" : "note-header-chip note-header-chip--text",
        "data-property-key": field.key,
      },
      (isBlock || showsLabel(property, field)) && buildElement("span", { class: "note-header-label", text: label }),
      this.textEl,
    );
    // A nested value can't be written as plain text, so it gets no button, just as a read-only
    // one.
    this.display =
      field.readOnly || isNested(value)
        ? buildElement("div", { class: "note-header-text-display", text: this.text })
        : buildElement("button", {
            type: "button",
            class: "note-header-text-display",
            "aria-label": `Edit ${label}`,
            text: this.text || this.placeholder,
            onClick: (event) => this.edit(event),
          });
    this.showText();
  }

  isEditing(): boolean {
    return this.isInUse;
  }

  focus(): void {
    this.display.focus();
  }

  cleanUp(): void {
    // Set before the detach, whose onDetached would otherwise show the text again and refresh the
    // header.
    this.isGone = true;
    // The host is shared with the other entries, so one that isn't in use leaves it alone.
    if (this.isInUse) this.options.host.detach();
  }

  private showText(): void {
    const { property, isBlock } = this.shown;
    this.textEl.classList.remove("note-header-text--editing");
    this.textEl.replaceChildren(this.display);
    if (!isBlock) return;
    this.display.style.setProperty("--note-header-lines", String(property.headerMaxLines ?? DEFAULT_LINES));
    this.element.append(this.more);
    this.showFold();
    // In the constructor the element isn't on the page, so both heights are 0 and the button is
    // hidden. The next frame measures it in place.
    requestAnimationFrame(() => {
      if (!this.isGone && this.more.isConnected) this.showFold();
    });
  }

  private showFold(): void {
    const { display, more } = this;
    const isExpanded = expandedBlocks.has(this.blockKey);
    // The clamp is set before the heights are read, as they tell of hidden lines only while it is
    // on.
    display.classList.toggle("note-header-text-display--clamped", !isExpanded);
    // Both heights are rounded, so one pixel more doesn't count as hidden text. An unfolded block
    // keeps its button, or it couldn't be folded again.
    more.hidden = !isExpanded && display.scrollHeight <= display.clientHeight + 1;
    more.textContent = isExpanded ? "Show less" : "Show more";
  }

  private toggleFold(): void {
    // Deleting tells whether the key was there: if so, the block is now folded, and if not, it is
    // added.
    if (!expandedBlocks.delete(this.blockKey)) {
      expandedBlocks.add(this.blockKey);
      // A set keeps the order of adding, so its first key is the oldest. The 201st unfolded block
      // makes that one fold when it is next drawn.
      const [oldest] = expandedBlocks;
      if (expandedBlocks.size > MAX_EXPANDED && oldest !== undefined) expandedBlocks.delete(oldest);
    }
    this.showFold();
  }

  private edit(event: MouseEvent): void {
    const { options, textEl } = this;
    const { key } = this.shown.field;
    const port = options.getPort();
    if (!port || this.isInUse) return;
    // From here on a refresh neither replaces nor removes this entry, until onDetached clears the
    // flag.
    this.isInUse = true;
    this.more.remove();
    const editorEl = buildElement("div", { class: "note-header-editor" });
    textEl.replaceChildren(editorEl);
    textEl.classList.add("note-header-text--editing");
    // Taken once, when the editor opens. Each commit of this session is compared with this state.
    const expected = { revision: port.snapshot().revision, value: port.get(key) };
    /** The note has a part of what is being typed. */
    let isWritten = false;
    attachInlineCellEditor(
      options.host,
      this.text,
      editorEl,
      {
        sourceNoteId: options.noteId,
        propertyPort: port,
        onCommit: (next: string) => {
          isWritten = true;
          // The display is off the page while the editor is open. It gets the new text now, so
          // that the old one doesn't flash up when the editor closes.
          this.display.textContent = next || this.placeholder;
          void this.header.write(key, next, expected);
        },
        onCancel: () => {
          // Without a commit the note is untouched. After one, the value from before the editing
          // is written back.
          if (!isWritten) return;
          this.display.textContent = this.text || this.placeholder;
          void this.header.write(key, expected.value, expected);
        },
        onDetached: () => {
          // Must come before the refresh, which would otherwise take the entry for one in use and
          // keep its old text.
          this.isInUse = false;
          if (this.isGone) return;
          this.showText();
          this.header.refresh();
        },
      },
      event,
      { singleLine: false, blockMarkdown: true },
    );
  }
}

function typeOf({ type }: Values): string {
  return typeof type === "string" && type !== "" ? type : "note";
}

/**
 * The type's own setting wins, even when it is false. Without one, a choice goes unlabelled and
 * other kinds get their label.
 */
function showsLabel({ headerShowLabel }: HeaderProperty, field: PropertyFieldSpec): boolean {
  return headerShowLabel ?? !fieldKindOf(field).isChoice;
}

/** Moving a child takes the focus from it, so those that stand right stay. */
function setChildren(parent: HTMLElement, children: readonly HTMLElement[]): void {
  // The lengths are compared too, since a row that has merely lost its last child would match in
  // every remaining place.
  const isSame =
    parent.children.length === children.length && children.every((child, i) => parent.children[i] === child);
  if (!isSame) parent.replaceChildren(...children);
}
