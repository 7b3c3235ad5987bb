/*
 * Lists the built-in actions as plain data, pairing an id and a label with the keys an action
 * starts out with, or with null. Nothing here listens for keys or runs an action: a key press is
 * turned into an id elsewhere, and the handler is looked up by that id.
 */
import type { KeyCombo } from "./combos";

/** Something the user can do by a key, and in Quick Open. */
export interface ShortcutAction {
  /**
   * Changed shortcuts are stored under this id, so renaming one orphans what users saved for it.
   * Key dispatch also names "close-tab" and "new-note" literally, and an id starting with
   * "favourite:" would be taken for a favourite's.
   */
  readonly id: string;
  readonly label: string;
  /** Null for actions that have a key only once the user gives them one. */
  readonly defaultCombo: KeyCombo | null;
}

/**
 * Freezing is shallow, so each entry is frozen here and the list separately below.
 */
const action = (id: string, label: string, defaultCombo: KeyCombo | null): ShortcutAction =>
  Object.freeze({ id, label, defaultCombo });

/**
 * Combinations must be spelled exactly as shortcutComboFromEvent builds them: Mod, Ctrl, Alt,
 * Shift, then the key. Ctrl, Alt and T without Cmd give "Ctrl+Alt+T", because Ctrl counts as Mod
 * only while Alt is up. No two entries share a combination. Mod+W and Mod+N are missing because
 * key dispatch itself maps them to "close-tab" and, when nothing else matches, "new-note".
 */
export const DEFAULT_SHORTCUTS: readonly ShortcutAction[] = Object.freeze([
  action("quick-open", "Open / close Quick Open", "Mod+K"),
  action("new-task-dialog", "New task", "Mod+T"),
  action("new-note", "New note", "Alt+N"),
  action("new-linked-note", "New linked note", "Alt+Shift+N"),
  action("new-task", "New task (link into editor)", "Alt+T"),
  action("jump-to-tasks", "Jump to tasks", "Alt+Shift+T"),
  action("open-calendar", "Open the Calendar (month view)", "Alt+Shift+C"),
  action("split-right", "Split pane right", "Mod+\\"),
  action("split-down", "Split pane down", "Mod+Shift+\\"),
  action("toggle-maximize-pane", "Maximize the active pane / restore the layout", "Mod+Shift+Enter"),
  action("go-back", "Back to what the tab showed before", "Alt+ArrowLeft"),
  action("go-forward", "Forward again", "Alt+ArrowRight"),
  action("next-part", "Go to the next part of the window", "F6"),
  action("previous-part", "Go to the part of the window before", "Shift+F6"),
  action("close-tab", "Close the active tab", "Alt+Shift+W"),
  action("open-search", "Open Search page", "Mod+Shift+F"),
  action("ask-ai", "Open AI assistant for the active document", "Mod+Shift+L"),
  action("open-journal-today", "Open today's journal file", "Alt+D"),
  action("open-journal-view", "Open the Journal view", "Alt+J"),
  action("quick-capture", "Quick Capture", "Alt+Q"),
  action("edit-tags", "Edit the current note's tags", "Ctrl+Alt+T"),
  action("move-note", "Move the current note to another folder", "Alt+M"),
  action("toggle-favourite", "Toggle favourite on active note", "Alt+F"),
  action("toggle-favourites-panel", "Toggle favourites panel", "Alt+Shift+F"),
  action("toggle-pin-tab", "Pin / unpin current tab", "Alt+P"),
  action("view-note-text", "View: Text", null),
  action("view-note-outline", "View: Outline", null),
  action("view-note-mindmap", "View: Mind map", null),
  action("outline-actions", "Outline actions for current block", null),
  action("cycle-note-view", "Cycle note view (Text, Outline, Mind map)", "Alt+V"),
  action("unresolved-links", "Links without a note", null),
  action("import-recipe", "Import a recipe from the web", null),
  action("extract-recipe", "Extract a recipe from text or a photo with AI", null),
  action("lock-locked-notes", "Lock locked notes", null),
  action("change-locked-notes-password", "Change the locked-notes password", null),
  action("switch-vault", "Switch vault", null),
  action("theme-dark", "Switch to dark mode", "Alt+Shift+D"),
  action("theme-light", "Switch to light mode", "Alt+Shift+L"),
  action("save-session", "Save current session to favourites", "Mod+S"),
]);
