/*
 * Records a key combination for one action and gives it to the registry when the user saves. Each
 * press runs through onKey to record, which has checkShortcutAssignment judge the candidate and
 * redraws keys, hint and buttons from the verdict. The shared variable combo holds that candidate,
 * so the registry stays untouched until apply. The promise resolves with the change from apply, or
 * with null on cancelling or for an unknown action.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import { formatCombo, type KeyCombo, shortcutComboFromEvent } from "./combos";
import { checkShortcutAssignment, type ShortcutEntry, type ShortcutRegistry } from "./shortcut-registry";
import "./shortcut-dialog.css";

export interface ShortcutDialogOptions {
  readonly registry: ShortcutRegistry;
  readonly actionId: string;
}

export interface ChangedShortcut {
  readonly combo: KeyCombo | null;
  /** What had this combination and has none now. */
  readonly displaced: readonly ShortcutEntry[];
  /** Puts all shortcuts back to how they were before the dialog. */
  undo(): void;
}

/** Asks for the keys of an action by letting the user press them, and gives it them. Null when cancelled. */
export function showShortcutDialog({ registry, actionId }: ShortcutDialogOptions): Promise<ChangedShortcut | null> {
  const action = registry.list().find(({ id }) => id === actionId);
  if (!action) return Promise.resolve(null);
  return new Promise((resolve) => {
    let combo = action.combo;
    const shell = openModalFrame({ testIdPrefix: "shortcut-dialog", onCancel: () => resolve(null), onKey });
    const keys = buildElement("output", { class: "shortcut-dialog-keys kit-keys", "aria-live": "polite" });
    const hint = buildElement("p", { class: "shortcut-dialog-hint", role: "status" });
    const remove = createButton({ label: "Remove shortcut", kind: "quiet", onClick: () => record(null) });
    const save = createButton({ label: "Save", kind: "primary", onClick: apply });
    shell.titleEl.textContent = action.label;
    // Lets the script focus the card without making it a stop for Tab.
    shell.card.tabIndex = -1;
    shell.body.append(buildElement("div", { class: "shortcut-dialog-recorder" }, keys, hint));
    shell.footer.append(remove, createButton({ label: "Cancel", onClick: () => shell.cancel() }), save);
    record(combo);
    shell.card.focus();

    function record(next: KeyCombo | null): void {
      combo = next;
      const { state, conflicts } = checkShortcutAssignment(registry, actionId, combo);
      const names = conflicts.map(({ entry }) => `“${entry.label}”`).join(", ");
      const hints: Record<typeof state, string> = {
        unchanged: "Press the keys you want.",
        cleared: "This will have no shortcut.",
        free: "These keys are free.",
        invalid: "Add Ctrl, Alt or a function key, so that typing stays typing.",
        blocked: `These keys always mean ${names}.`,
        conflict: `Takes these keys from ${names}.`,
      };
      keys.textContent = combo ? formatCombo(combo) : "None";
      hint.textContent = hints[state];
      hint.dataset.state = state;
      remove.disabled = combo === null;
      save.disabled = state === "invalid" || state === "blocked";
    }

    function apply(): void {
      // assign puts a new map into the registry instead of changing this one, so undo still finds
      // the former state here.
      const before = registry.getOverrides();
      const { conflicts } = checkShortcutAssignment(registry, actionId, combo);
      const taken = new Set(conflicts.map(({ entry }) => entry.id));
      // Listed before the assignments, so each entry still carries the combination that it is
      // about to lose.
      const displaced = registry.list().filter(({ id }) => taken.has(id));
      // The former owners let go first; otherwise listeners of the registry would run while two
      // actions have the same keys.
      for (const { id } of displaced) registry.assign(id, null);
      registry.assign(actionId, combo);
      shell.close();
      resolve({ combo, displaced, undo: () => registry.setOverrides(before) });
    }

    function onKey(event: KeyboardEvent): boolean {
      const pressed = shortcutComboFromEvent(event);
      // Plain keys work the dialog itself.
      if (!pressed || /^(?:Shift\+)?(?:Tab|Enter|Escape|Space)$/.test(pressed)) {
        // Enter saves, except on a focused button, where it has to press that button: on Cancel it
        // must not save.
        if (event.key !== "Enter" || event.target instanceof HTMLButtonElement || save.disabled) return false;
        event.preventDefault();
        apply();
        return true;
      }
      event.preventDefault();
      // Listeners further up must not see the press, as the combination may already start an
      // action there.
      event.stopPropagation();
      record(pressed);
      return true;
    }
  });
}
