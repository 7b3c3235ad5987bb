import { applyTagColours } from "../../editor/kit/preview/inline-text";
import { renderInlineMarkdown } from "../../editor/kit/preview/render-markdown";
import { previewServices } from "../../editor/kit/preview/services";
import { booleanImageConfigOf, renderBooleanImageToggle } from "../../editor/properties/boolean-images";
import type { HoverWikilink } from "../../editor/properties/contracts";
import { createListOptionValue } from "../../editor/properties/list-option";
import { createReferenceDisplay } from "../../editor/properties/reference-display";
import { installValueInteractions } from "../../editor/properties/value-interactions";
import { buildElement } from "../../kit/build-element";
import { classifyMediaUrl } from "../../note/links/media-url";
import { conditionalStyleFor } from "../../note/properties/conditional-formatting";
import type { ColorPair, ConditionalStyle, PropertyDefinition } from "../../note/properties/definition";
import { isPolicyManagedKey } from "../../note/properties/field-class";
import { propertyValueColors } from "../../note/properties/field-specs";
import { listOptionPresentation, listOptionsOf, pixelsOf } from "../../note/properties/list-options";
import { ownValue } from "../../note/properties/plain-data";
import { type BuiltinPropertyDefinition, propertyFieldContext } from "../../note/properties/services";
import { hasTasks } from "../../note/text/task-boxes";
import { BUILTIN_PROPERTY_FIELDS } from "../../note/types/builtins";
import { itemTypePresentation } from "../../note/types/presentation";
import { isChecked } from "../../note/yes-no";
import { displayText } from "../../search/formulas/values";
import { terminalValueType } from "../../search/relations/columns";
import type { CardField, CardFieldOptions, SearchColumnDef, ViewRow } from "../contract/columns";
import type { SearchViewData } from "../contract/options";
import { renderPropertyMedia } from "../media/property-media";
import { durationText } from "./builtin-columns";
import { readRowValue } from "./values";

export interface ContentContext {
  readonly data: SearchViewData;
  /** Something around the element answers presses on links and tags. A listener for each of many cells takes time. */
  readonly isInteractive?: boolean;
  readonly onHoverWikilink?: HoverWikilink | undefined;
  /** Draws a text that has tasks in it. */
  readonly drawTasks: (element: HTMLElement, row: ViewRow, column: SearchColumnDef, text: string) => void;
}

/** What drawings have started, such as loading a picture, by the element that they fill. */
const cleanups = new WeakMap<HTMLElement, () => void>();

/** Ends what the content of an element has started. */
export function releaseContent(element: HTMLElement): void {
  cleanups.get(element)?.();
  cleanups.delete(element);
}

function clearContent(element: HTMLElement): void {
  releaseContent(element);
  element.replaceChildren();
  element.removeAttribute("title");
}

/** Draws the value of a column. The element is empty, or drawn by this before. */
export function renderContent(
  element: HTMLElement,
  row: ViewRow,
  column: SearchColumnDef,
  context: ContentContext,
): void {
  clearContent(element);
  const { color, bg, bold, italic } = styleOf(row, column) ?? {};
  Object.assign(element.style, {
    color: color ?? "",
    background: bg ?? "",
    fontWeight: bold ? "var(--weight-bold)" : "",
    fontStyle: italic ? "italic" : "",
  });
  const cleanup =
    column.derivedId === undefined ? draw(element, row, column, context) : drawDerived(element, row, column, context);
  if (cleanup) cleanups.set(element, cleanup);
}

type Cleanup = (() => void) | null;

function draw(element: HTMLElement, row: ViewRow, column: SearchColumnDef, context: ContentContext): Cleanup {
  const { key, source, definition } = column;
  if (source === "builtin") {
    switch (key) {
      case "icon":
        element.append(createFileIcon(row));
        return null;
      case "tags":
        return drawTags(element, row, context);
      case "status":
      case "priority": {
        const value = displayText(row[key]);
        if (value !== "") element.append(createChoice(key, value));
        return null;
      }
    }
    drawText(element, column.get(row));
    return null;
  }
  const own = definition as PropertyDefinition | undefined;
  const value = ownValue(row.custom, column.dataKey ?? key);
  const shown = column.get(row);
  switch (own?.type) {
    case "list":
      for (const choice of Array.isArray(value) ? value : [value]) {
        const option = displayText(choice);
        if (option !== "") element.append(createChoice(column.dataKey ?? key, option), " ");
      }
      return null;
    case "reference":
      return value ? drawReference(element, value, context) : null;
    case "checkbox":
      drawCheckbox(element, isChecked(value), own, column, context);
      return null;
    case "number":
    case "date":
    case "calculated":
      drawText(element, shown);
      return null;
  }
  if (shown === "") return null;
  const media =
    !isPolicyManagedKey(column.dataKey ?? key, row.custom) &&
    renderPropertyMedia(element, value, { dataApi: context.data, imagePath: own?.type === "image" });
  return media || drawMarkdown(element, shown, row, column, context);
}

function drawText(element: HTMLElement, text: string): void {
  element.textContent = text;
  if (text.length > 24) element.title = text;
}

/** One line of Markdown of the row's note. Texts without any sign of it are most, and cost nothing. */
function drawMarkdown(
  element: HTMLElement,
  text: string,
  row: ViewRow,
  column: SearchColumnDef,
  context: ContentContext,
): Cleanup {
  if (!/[[\]*_`~=#@<>:\\!$]/.test(text)) {
    drawText(element, text);
    return null;
  }
  const content = buildElement("span", { class: "quimbel-search-cell-text" });
  if (hasTasks(text)) context.drawTasks(content, row, column, text);
  else renderInlineMarkdown(content, text.replace(/\s+/g, " "), { sourceNoteId: row.id, hideBlockAnchors: true });
  element.append(content);
  for (const link of content.querySelectorAll<HTMLElement>(".md-wikilink")) {
    link.dataset["wikilinkSourceNoteId"] = row.id;
  }
  return answerPresses(content, context);
}

function drawTags(element: HTMLElement, { tags }: ViewRow, context: ContentContext): Cleanup {
  for (const tag of tags) {
    const name = displayText(tag).replace(/^#/, "");
    if (name === "") continue;
    const isMention = name.startsWith("@");
    element.append(
      buildElement("span", {
        class: isMention ? "md-mention-pill" : "md-tag-pill",
        text: isMention ? name : `#${name}`,
      }),
      " ",
    );
  }
  element.classList.add("md");
  applyTagColours(element, previewServices().tagRegistry?.() ?? {});
  return answerPresses(element, context);
}

function answerPresses(element: HTMLElement, { isInteractive, onHoverWikilink }: ContentContext): Cleanup {
  return isInteractive ? null : installValueInteractions(element, { ...(onHoverWikilink && { onHoverWikilink }) });
}

function drawReference(element: HTMLElement, value: unknown, context: ContentContext): Cleanup {
  const { isInteractive, onHoverWikilink } = context;
  const { el, destroy } = createReferenceDisplay({ value, ...(onHoverWikilink && { onHoverWikilink }) });
  element.append(el);
  if (!isInteractive) return destroy;
  destroy();
  return null;
}

function drawCheckbox(
  element: HTMLElement,
  checked: boolean,
  definition: PropertyDefinition,
  { label }: SearchColumnDef,
  { data }: ContentContext,
): void {
  if (renderBooleanImageToggle(element, checked, definition, { label, dataApi: data as never })) return;
  element.append(
    buildElement("span", {
      class: "quimbel-search-cell-check",
      role: "img",
      "aria-label": checked ? "Yes" : "No",
      "data-checked": String(checked),
    }),
  );
}

/** One of a property's choices, in its colours. */
export function createChoice(key: string, value: string, className = "quimbel-search-option-badge"): HTMLElement {
  const fields = propertyFieldContext();
  const definition = ownValue(fields.definitions, key);
  const option = listOptionsOf(definition).find((candidate) => candidate.value === value);
  const icon = option && listOptionPresentation(option, fields.theme)?.icon;
  const label = BUILTIN_PROPERTY_FIELDS[key]?.optionLabels?.[value] ?? value;
  const colors = propertyValueColors(key, value, fields) ?? {};
  const badge = createListOptionValue(label, { colors, ...(icon && { icon }) }, { className, size: 14 });
  badge.dataset["value"] = value;
  return badge;
}

export function createFileIcon(row: ViewRow, size = 16): HTMLElement {
  const look = itemTypePresentation(row, size);
  const icon = buildElement("span", {
    class: "quimbel-search-file-icon",
    role: "img",
    "aria-label": look.label,
    "data-icon": look.iconType || look.type,
  });
  if (look.color) icon.style.color = look.color;
  // Our own drawing of a known icon.
  icon.innerHTML = look.icon;
  return icon;
}

// Lookups and rollups

function drawDerived(element: HTMLElement, row: ViewRow, column: SearchColumnDef, context: ContentContext): Cleanup {
  const { derivedId = "", derivedSpec } = column;
  const value = ownValue(row.derived, derivedId);
  element.classList.add("quimbel-search-cell-derived");
  if (!value || value.status === "empty") return null;
  const shown = column.get(row);
  if (value.status !== "ok") {
    element.append(buildElement("span", { class: "quimbel-search-derived-status", text: shown }));
    return null;
  }
  if (derivedSpec?.kind === "rollup") {
    drawText(element, shown);
    if (value.items && value.items.length > 0) {
      element.classList.add("quimbel-search-cell-derived-list");
      element.title = "Show all related notes";
    }
    return null;
  }
  const type = derivedSpec ? terminalValueType(derivedSpec) : "text";
  if (type === "reference") return drawReference(element, value.value, context);
  if (type === "list" && derivedSpec) {
    element.append(createChoice(derivedSpec.terminal.key, displayText(value.display)));
    return null;
  }
  drawText(element, shown);
  return null;
}

// Conditional formatting

function styleOf(row: ViewRow, column: SearchColumnDef): ConditionalStyle | undefined {
  const { source, definition, derivedSpec, derivedId = "" } = column;
  if (source === "derived") {
    const terminal = derivedSpec?.kind === "lookup" ? derivedSpec.terminal.def : null;
    const value = ownValue(row.derived, derivedId);
    if (!terminal || terminal.type === "list" || value?.status !== "ok") return undefined;
    return conditionalStyleFor(value.value, terminal, terminal.conditionalFormatting?.rules);
  }
  const own = definition as Partial<PropertyDefinition & BuiltinPropertyDefinition> | undefined;
  const rules = own?.conditionalFormatting?.rules;
  if (!rules || rules.length === 0 || own.type === "list") return undefined;
  const type = own.conditionalType ?? own.type;
  return conditionalStyleFor(builtinConditionalValue(row, column), { ...own, ...(type && { type }) }, rules);
}

function builtinConditionalValue(row: ViewRow, { key, get, source }: SearchColumnDef): unknown {
  if (source === "calculated" || key === "icon" || key === "type" || key === "tags") return get(row);
  return key === "duration" ? durationText(row) : (readRowValue(row, key) ?? "");
}

// Cards

export function resolveCardField(
  row: ViewRow,
  column: SearchColumnDef,
  context: ContentContext,
  options: CardFieldOptions = {},
): CardField {
  const { key, label, source } = column;
  const definition = column.definition as PropertyDefinition | undefined;
  const own = ownValue(row.custom, column.dataKey ?? key);
  const base = { key, label, value: column.get(row) };
  const style: ColorPair | null = styleOf(row, column) ?? null;
  const image = source === "custom" ? booleanImageConfigOf(definition) : null;
  if (image) {
    const checked = isChecked(own);
    const { booleanImageSize: wanted, onToggleBooleanValue: onToggle } = options;
    const [width, height] = [pixelsOf(wanted?.width), pixelsOf(wanted?.height)];
    const size = { width: width ?? height ?? image.size.width, height: height ?? width ?? image.size.height };
    const render = (element: HTMLElement) => {
      const toggle = { label, size, dataApi: context.data as never, ...(onToggle && { onToggle }) };
      renderBooleanImageToggle(element, checked, definition, toggle);
    };
    const isShown = (checked ? image.trueImage : image.falseImage) !== "";
    return { ...base, kind: "boolean-image", value: String(checked), style: null, render: isShown ? render : null };
  }
  const isEmpty = base.value === "" || (source === "custom" && (own === undefined || own === null || own === ""));
  const render = (element: HTMLElement) => renderContent(element, row, column, context);
  const kind = isPolicyManagedKey(column.dataKey ?? key, row.custom)
    ? null
    : cardFieldKind(column, definition, base.value);
  return { ...base, value: isEmpty ? "" : base.value, kind, style, render: isEmpty ? null : render };
}

function cardFieldKind(
  { key, source }: SearchColumnDef,
  definition: PropertyDefinition | undefined,
  value: string,
): CardField["kind"] {
  if (source === "builtin") return key === "icon" ? "icon" : null;
  if (definition?.type === "list") return "list";
  if (definition?.type === "image") return "image";
  return /^https?:\/\/\S+$/.test(value) && classifyMediaUrl(value) ? "media" : null;
}
