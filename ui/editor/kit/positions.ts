import type { KitEntry } from "./contracts/kit-options";

/**
 * The places of the kit's extensions, first to last. The order decides who hears a key first and whose
 * decorations lie outside. An entry file fills the places of its own module; only the assembly reads them.
 */
export const KIT_POSITIONS = [
  "wikilinkPreview",
  "wikilinkInput",
  "menuKeys",
  "highlightColorTrigger",
  "tagInput",
  "mentionInput",
  "wikilinkBrackets",
  "wikilinkKeys",
  "closingMarkerEscape",
  "editContextCaret",
  "typeOverSelection",
  "draggedWords",
  "commandKeys",
  "history",
  "listContinuation",
  "blockCommandKeys",
  "keyBindings",
  "markdownLanguage",
  "lastingWidgets",
  "syntaxHighlighting",
  "formattingKeys",
  "lineWrapping",
  "tooltips",
  "linkAliasButton",
  "wikilinkPreviewDetails",
  "mathPreview",
  "listGuides",
  "selectionMenu",
  "markerAwareDoubleClick",
  "menuLifecycle",
  "tagMenuLifecycle",
  "wikilinkMenuTheme",
  "wikilinkMenu",
  "wikilinkMenuTooltip",
  "tagMenu",
  "tagMenuTooltip",
  "mentionMenu",
  "mentionMenuTooltip",
  "dateMenu",
  "dateMenuTooltip",
  "propertyMenu",
] as const;

export type KitPosition = (typeof KIT_POSITIONS)[number];

export type KitEntries = { readonly [P in KitPosition]?: KitEntry };
