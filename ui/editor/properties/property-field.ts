/*
 * Shows a property's text as rendered Markdown and swaps it for an editor of the host while it is
 * edited. `startEditing` hides the display and hands a new element to `host.attach`; the host
 * answers through the commit, cancel, change and detach callbacks, and `endEditing` brings the
 * display back. These steps share `value`, `place` and `edit`, and a set `place` means that an
 * edit is under way.
 */
import type { Text as SharedText } from "yjs";
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { findWebAddresses } from "../../note/locale/web-addresses";
import { openExternalLink } from "../kit/external-links";
import { renderInlineMarkdown } from "../kit/preview/render-markdown";
import type { HoverWikilink, PropertyEdit, PropertyEditOptions, PropertyEditorHost } from "./contracts";
import { textOf } from "./controls/control";
import { followFirstLink, installValueInteractions, isFollowKey, isLetterKey } from "./value-interactions";
import "./property-field.css";

export interface PropertyFieldOptions {
  readonly host: PropertyEditorHost;
  readonly value?: unknown;
  readonly placeholder?: string;
  readonly singleLine?: boolean;
  /** Edited directly; the field then commits nothing. */
  readonly ytext?: SharedText | null;
  /** The note that the value belongs to, from which its links lead. */
  readonly sourceNoteId?: string;
  readonly readOnly?: boolean;
  readonly tagInputMode?: boolean;
  /** Its name for a screen reader. */
  readonly ariaLabel?: string;
  readonly onHoverWikilink?: HoverWikilink;
  readonly onCommit: (text: string) => void;
  readonly onChange?: (text: string) => void;
  readonly onCancel?: () => void;
  readonly onDetached?: () => void;
}

export interface PropertyField {
  readonly el: HTMLElement;
  /** While the field is edited, the text that is being typed stays. */
  setValue(value: unknown): void;
  setPlaceholder(text: unknown): void;
  /** Edits the field with this part selected. */
  focusRange(from: number, to?: number): void;
  destroy(): void;
}

/** A text that shows as Markdown and is edited where it stands. */
export function createPropertyField(options: PropertyFieldOptions): PropertyField {
  const { host, ytext, singleLine = false, sourceNoteId = "", readOnly = false } = options;
  if (!host) throw new Error("createPropertyField: host is required");
  let value = textOf(ytext ? ytext.toString() : options.value);
  let placeholder = textOf(options.placeholder);
  let address = "";
  let edit: PropertyEdit | null = null;
  let place: HTMLElement | null = null;

  const display = buildElement("div", { class: "prop-field-display" });
  const openLink = buildElement(
    "button",
    {
      type: "button",
      class: "prop-field-open-link",
      "aria-label": "Open link in new tab",
      "data-tooltip": "Open link in new tab",
      hidden: true,
      // The focus stays in the editor, which a press would close first.
      onMousedown: (event) => event.preventDefault(),
      onClick: (event) => {
        event.stopPropagation();
        // Detaching can end the edit, and `show` then sets `address` anew, so the target is taken
        // first.
        const target = address;
        edit?.detach({ commit: true });
        if (target) void openExternalLink(target);
      },
    },
    createIcon("open-outside", 14),
  );
  const el = buildElement(
    "div",
    {
      class: readOnly ? "prop-field prop-field--readonly" : "prop-field",
      tabindex: readOnly ? "-1" : "0",
      "aria-keyshortcuts": "Control+Enter",
      role: "textbox",
      "aria-label": options.ariaLabel,
      "aria-readonly": readOnly ? "true" : undefined,
      onKeydown: (event) => {
        // Keys from the editor or the button inside bubble up to here and must not start an edit.
        if (event.target !== el) return;
        // Whoever just types means the value. The editor has the focus by the time the letter arrives.
        if (isLetterKey(event)) startEditing({});
        if (event.key !== "Enter" && event.key !== " ") return;
        event.preventDefault();
        // The follow key tries the first link in the display, and the web address only if no link
        // was followed.
        if (!isFollowKey(event)) startEditing({});
        else if (!followFirstLink(display) && address) void openExternalLink(address);
      },
    },
    display,
    openLink,
  );
  const leaveLinks = installValueInteractions(display, {
    vault: host.vault,
    sourceNoteId,
    onHoverWikilink: options.onHoverWikilink,
  });
  display.addEventListener("mousedown", (event) => {
    if (event.button !== 0 || event.defaultPrevented || readOnly || isControl(event.target as Element)) return;
    // Otherwise the browser would move the focus to the pressed spot after the editor has opened.
    event.preventDefault();
    startEditing({ caretCoords: { x: event.clientX, y: event.clientY } });
  });
  // The document holds on to this listener, and so to the field, until `destroy` removes it.
  document.addEventListener("quimbel:tagRegistryChanged", show);
  show();

  function show(): void {
    // Nothing is drawn during an edit. `endEditing` clears `place` before it calls this.
    if (place) return;
    display.classList.toggle("prop-field-display--empty", value === "");
    if (value === "") display.replaceChildren(placeholder);
    else renderInlineMarkdown(display, value, { dataModule: host.vault, sourceNoteId });
    setAddress(value);
  }

  function setAddress(text: string): void {
    // Only the first address counts. Without one, `address` is empty and the button hides.
    address = findWebAddresses(text)[0]?.text ?? "";
    openLink.hidden = address === "";
    el.classList.toggle("prop-field--has-open-link", address !== "");
  }

  function startEditing(caret: Pick<PropertyEditOptions, "caretCoords" | "selectionRange">): void {
    if (readOnly || place) return;
    display.hidden = true;
    const before = value;
    let handedOver: string | null = null;
    place = buildElement("div", { class: "prop-field-edit" });
    openLink.before(place);
    // Otherwise one text field would stand within another.
    el.removeAttribute("role");
    edit = host.attach(place, {
      value,
      ytext: ytext ?? null,
      singleLine,
      sourceNoteId,
      tagInputMode: options.tagInputMode ?? false,
      ...(options.ariaLabel && { label: options.ariaLabel }),
      ...caret,
      onCommit: take,
      // If the edit began with "a" and "ab" was committed, cancelling commits "a" again. If
      // `setValue` brought "abc" in between, `value` no longer equals `handedOver`, and "abc"
      // stays.
      onCancel() {
        // Half of the text may be in the note. What others have written there since stays.
        if (handedOver !== null && value === handedOver) take(before);
        options.onCancel?.();
      },
      onChange(text) {
        setAddress(text);
        options.onChange?.(text);
      },
      onDetached: endEditing,
    });

    // Keeps `value` in step, so that the display shows the committed text when the edit ends.
    function take(text: string): void {
      value = text;
      handedOver = text;
      options.onCommit(text);
    }
  }

  function endEditing(): void {
    // A second report of the end changes nothing.
    if (!place) return;
    place.remove();
    place = null;
    edit = null;
    el.setAttribute("role", "textbox");
    // The shared text was edited directly, so `value` is out of date until it is read again.
    if (ytext) value = ytext.toString();
    display.hidden = false;
    show();
    options.onDetached?.();
  }

  return {
    el,
    // During an edit this changes only `value`. The new text shows when the edit ends, unless a
    // commit replaces it first.
    setValue(next) {
      value = textOf(next);
      show();
    },
    setPlaceholder(text) {
      placeholder = textOf(text);
      show();
    },
    // An open edit just moves its selection; otherwise one is started with it. Without `to`, the
    // range is empty and lies at `from`.
    focusRange(from, to = from) {
      if (edit) edit.focusRange(from, to);
      else startEditing({ selectionRange: { from, to } });
    },
    destroy() {
      document.removeEventListener("quimbel:tagRegistryChanged", show);
      // Asks for a commit while the element still stands, so that typed text is not dropped with
      // it.
      edit?.detach({ commit: true });
      leaveLinks();
      el.remove();
    },
  };
}

/** Links and checkboxes in the text have their own use for a press. */
function isControl(pressed: Element): boolean {
  return pressed.closest("a, button, input") !== null;
}
