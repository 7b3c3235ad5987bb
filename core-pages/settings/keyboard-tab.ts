/*
 * Lists the registry's shortcuts in sections and lets people change, remove or reset them. The
 * rows keep no state: a press goes to a shell action or to the registry, and the registry's
 * subscription draws the whole tab again. As a redraw replaces the elements, focus is carried over
 * by the action's id.
 */
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createIconButton } from "../../ui/kit/controls";
import { showConfirmDialog } from "../../ui/kit/dialogs";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { SECOND_PRESS } from "../../ui/kit/second-press";
import { createSettingsRow, createSettingsSection } from "../../ui/kit/settings/controls";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import { shellCommands } from "../../ui/shell/commands";
import { formatCombo } from "../../ui/shell/shortcuts/combos";
import type { ShortcutEntry, ShortcutRegistry } from "../../ui/shell/shortcuts/shortcut-registry";
import type { SettingsTabContent } from "./tab";

/** Every action with its keys, which can be changed. Actions that this build can't do have none to show. */
export const keyboardTab: SettingsTabContent = {
  isEager: true,
  mount(panel) {
    const registry = shellActions.shortcutRegistry as ShortcutRegistry | undefined;
    // Without a registry the panel stays as it is, and there is nothing to destroy.
    if (!registry) return;
    const draw = () => {
      const row = document.activeElement?.closest(".settings-shortcut");
      // Only the button with the keys has `data-action`. Focus on a row's remove button therefore
      // comes back to the keys, which are there even when the remove button is gone.
      const focused = row?.querySelector<HTMLElement>("[data-action]")?.dataset.action;
      panel.replaceChildren(...createSections(registry));
      if (focused) panel.querySelector<HTMLElement>(`[data-action="${CSS.escape(focused)}"]`)?.focus();
    };
    draw();
    const endStops = joinTabStops(panel, ".settings-shortcut button");
    const stop = registry.subscribe(draw);
    return {
      destroy() {
        stop();
        endStops();
      },
    };
  },
};

function createSections(registry: ShortcutRegistry): readonly HTMLElement[] {
  const entries = registry.list();
  const rowsOf = (source: ShortcutEntry["source"]) => entries.filter((entry) => entry.source === source).map(createRow);
  const plugins = rowsOf("plugin");
  const own = rowsOf("user");
  const reset = createButton({
    label: "Reset all…",
    onClick: async () => {
      const isSure = await showConfirmDialog({
        heading: "Reset all shortcuts?",
        message: "Every action gets the keys back that it came with.",
        confirmText: "Reset",
      });
      // An empty map takes the place of all overrides at once. The rows are not touched here, as
      // drawing is left to the subscription.
      if (isSure) registry.setOverrides(new Map());
    },
  });
  // An application shortcut is listed only if `shellCommands` has a command under its id. The
  // sections for plug-ins and favourites are left out when they would be empty.
  return [
    createSettingsSection(
      "Keyboard shortcuts",
      ...entries.filter(({ id, source }) => source === "application" && shellCommands.get(id)).map(createRow),
    ),
    ...(plugins.length > 0 ? [createSettingsSection("Plugins", ...plugins)] : []),
    ...(own.length > 0 ? [createSettingsSection("Favourites", ...own)] : []),
    createSettingsSection(
      "Defaults",
      createSettingsRow("Reset all shortcuts", "", reset, { keywords: "restore keys" }),
    ),
  ];
}

function createRow({ id, label, combo, locked }: ShortcutEntry): HTMLElement {
  const keys = combo ? formatCombo(combo) : "None";
  const change = createButton({
    label: keys,
    kind: combo ? "secondary" : "quiet",
    disabled: locked,
    onClick: () => shellActions.editShortcut?.(id),
    // By its id, whoever comes back from the dialog finds it under its new keys.
    attributes: {
      id: `keys-of-${id}`,
      "aria-label": `Shortcut for ${label}: ${keys}. Change`,
      "data-action": id,
      // Whoever removes the keys comes to it, and would press new ones unasked.
      [SECOND_PRESS]: "none",
    },
  });
  const clear = createIconButton({
    label: `Remove shortcut for ${label}`,
    icon: "close",
    onClick: () => void (shellActions.shortcutsApi as { clear(id: string): Promise<boolean> } | undefined)?.clear(id),
  });
  // The remove button needs keys to remove and no lock: a locked row shows its keys on a disabled
  // button alone, and a row without keys says “None”.
  const control = buildElement("div", { class: "settings-shortcut" }, change, combo && !locked ? clear : null);
  return createSettingsRow(label, "", control, { id: `shortcut-${id}`, keywords: `key shortcut hotkey ${keys}` });
}
