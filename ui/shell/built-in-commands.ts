/*
 * Fills the command table with what the shell can do by itself. Small wrappers build most entries
 * and carry their conditions: an open vault, an existing page, a workspace or an active note.
 * Actions and the workspace are looked up when a command runs, not when it is provided, so those
 * that appear later are found and a missing one makes the command do nothing.
 */
import { afterKeptTyping } from "../kit/keep-typing";
import { switchThemeMode } from "../kit/theme-presets";
import { offersNewNotes } from "../note-actions/may-write";
import type { PageId } from "../records/workspace/core-pages";
import type { PageParams } from "../records/workspace/layout";
import type { ShellActions } from "../records/workspace/shell-actions";
import type { WorkspaceState } from "../records/workspace/workspace-state";
import { getActiveNoteTarget } from "./active-note-target";
import type { CommandTable, ShellCommand } from "./commands";
import { isInMeantEditor, meantNote } from "./meant-note";
import { getRecentVaults } from "./vault-folder";
import { onceVaultIsOpen } from "./vault-opening";
import { followWindowParts } from "./window-parts";
import type { Workspace } from "./workspace-renderer/workspace-contract";
import { openVaultData } from "./workspace-vault";

export interface BuiltInCommandPorts {
  readonly state: WorkspaceState;
  readonly actions: ShellActions;
  /**
   * A function, because the workspace can be absent or change between two commands.
   */
  workspace(): Workspace | null;
}

/** Adds the commands that need nothing but the shell itself. */
export function provideBuiltInCommands(table: CommandTable, { state, actions, workspace }: BuiltInCommandPorts): void {
  const hasPage = (id: PageId) => state.pages.some((page) => page.id === id);
  // Wraps a command that needs a vault. The condition passed as `isAvailable` only affects whether
  // the command is offered; `run` checks `vaultReady` alone. A command that must not run outside
  // its condition has to test it again, as `new-linked-note` does.
  const inVault = (run: ShellCommand["run"], isAvailable: () => boolean = () => true): ShellCommand => ({
    // Without a vault the key does nothing, and doesn't land in a text field either.
    run: (context) => onceVaultIsOpen(() => (state.vaultReady ? run(context) : undefined)),
    isAvailable: () => state.vaultReady && isAvailable(),
  });
  const offersNew = () => offersNewNotes(openVaultData());
  const toPage = (id: PageId, run: ShellCommand["run"]) => inVault(run, () => hasPage(id));
  // These commands state no availability of their own. Without a workspace they simply do nothing.
  const inWorkspace = (run: (open: Workspace) => void): ShellCommand => ({
    run() {
      const open = workspace();
      if (open) run(open);
    },
  });
  // Either the event comes from an editor that is meant, or the notes page is the active one. In
  // both cases the active note must also have views to switch between.
  const isInNote = (target: EventTarget | null) => {
    const isMeant = isInMeantEditor(target) || workspace()?.getActivePageId() === "notes";
    return state.vaultReady && isMeant && getActiveNoteTarget()?.hasViews === true;
  };
  const inNote = (message: PageParams): ShellCommand => ({
    run({ target }) {
      // False says that no note was there for the command, true that the message was handed on, so
      // the caller can tell the two apart.
      if (!isInNote(target)) return false;
      getActiveNoteTarget()?.receive?.(message);
      return true;
    },
    // No event exists when availability is asked for, hence the null target.
    isAvailable: () => isInNote(null),
  });
  // Without a workspace or an active page the fallback is a name that isn't in the list, so the
  // answer is false.
  const isInText = () => ["notes", "journal"].includes(workspace()?.getActivePageId() ?? "");

  // Called once, so that both directions share the same follower. The argument is the step: 1
  // forward, -1 back.
  const goToPart = followWindowParts();

  // Kept apart because `new-note` below takes over its availability and falls back to its `run`.
  const newNote = inVault(() => afterKeptTyping(() => actions.newNoteFromShell?.()), offersNew);
  const commands: Readonly<Record<string, ShellCommand>> = {
    "quick-open": { run: () => actions.openQuickOpen?.() },
    "new-task-dialog": inVault(() => afterKeptTyping(() => actions.newTaskFromShell?.()), offersNew),
    "new-note": {
      ...newNote,
      // `newNoteAhead` is tried without waiting for the vault. Only if it is missing or returns
      // something falsy does the usual path run, which waits.
      run: (context) => actions.newNoteAhead?.() || newNote.run(context),
    },
    "new-linked-note": inVault(
      () => {
        // Tested again here, since the active page may have changed while the vault was being
        // opened.
        if (isInText()) actions.sendToPage?.({ type: "navigate", insertLinkedNote: true });
      },
      () => isInText() && getActiveNoteTarget() !== null && offersNew(),
    ),
    "new-task": inVault(
      () => afterKeptTyping(() => actions.newNoteFromShell?.({ defaultType: "task", showInsertLinkOption: true })),
      offersNew,
    ),
    "jump-to-tasks": toPage("tasks", () => actions.navigateToTasks?.()),
    "open-calendar": toPage("calendar", () => actions.shellNavigate?.("calendar", {}, { closeDrawer: true })),
    "split-right": inWorkspace((open) => open.splitLeaf(null, "horizontal")),
    "split-down": inWorkspace((open) => open.splitLeaf(null, "vertical")),
    "toggle-maximize-pane": inWorkspace((open) => open.toggleMaximize()),
    "go-back": inWorkspace((open) => open.navigateLeafBack()),
    "go-forward": inWorkspace((open) => open.navigateLeafForward()),
    "next-part": { run: () => goToPart(1) },
    "previous-part": { run: () => goToPart(-1) },
    "close-tab": inWorkspace((open) => open.closeActiveLeaf()),
    "open-search": toPage("search", () => actions.shellNavigate?.("search")),
    "ask-ai": toPage("ai", ({ target }) =>
      afterKeptTyping(() => {
        const open = workspace();
        // The AI page itself gives no file to ask about. There, and where no note is meant, the
        // scope becomes `none`.
        const fileId = open && open.getActivePageId() !== "ai" ? meantNote(target, open.getActiveParams()) : null;
        actions.openAiForScope?.(fileId ? { type: "file", fileId } : { type: "none" });
      }),
    ),
    "open-journal-today": toPage("journal", () => afterKeptTyping(() => actions.navigateToJournalToday?.())),
    "open-journal-view": toPage("journal", () => actions.shellNavigate?.("journal")),
    "toggle-pin-tab": inWorkspace((open) => open.togglePin()),
    "view-note-text": inNote({ noteView: "text" }),
    "view-note-outline": inNote({ noteView: "outline" }),
    "view-note-mindmap": inNote({ noteView: "mindmap" }),
    "outline-actions": inNote({ outlineActions: true }),
    "cycle-note-view": inNote({ cycleNoteView: true }),
    "switch-vault": inVault(
      () => actions.switchVault?.(),
      () => getRecentVaults() !== null,
    ),
    "theme-dark": { run: () => void switchThemeMode("dark") },
    "theme-light": { run: () => void switchThemeMode("light") },
  };
  for (const [id, command] of Object.entries(commands)) table.provide(id, command);
}
