import { type MenuEntry, openMenu } from "../../kit/menu";
import type { PopoverHandle } from "../../kit/popover";
import type { InkEditCommandName, InkEditController } from "../contracts/edit-controller";
import type { InkTheme } from "../contracts/geometry";
import { SELECTION_COMMANDS } from "../editing/tools";

/** Opens a menu at a point of the window. The focus goes to `returnFocus` when it closes. */
export function openMenuAtPoint(
  { x, y }: { readonly x: number; readonly y: number },
  entries: readonly MenuEntry[],
  { label = "Menu", returnFocus }: { readonly label?: string; readonly returnFocus?: HTMLElement | null } = {},
): PopoverHandle {
  return openMenu({ anchor: { x, y }, label, entries, onClose: () => returnFocus?.focus({ preventScroll: true }) });
}

/** All that can be done with a selection, in groups. */
export function selectionEntries(
  controller: InkEditController,
  labels: Partial<Record<InkEditCommandName, string>> = {},
): readonly MenuEntry[] {
  return joinGroups(
    SELECTION_COMMANDS.map((names) =>
      names.map((name) => ({
        label: labels[name] ?? controller.commands[name].label,
        disabled: !controller.available(name),
        danger: name === "erase-selection",
        onSelect: () => controller.run(name),
      })),
    ),
  );
}

export function joinGroups(groups: readonly (readonly MenuEntry[])[]): readonly MenuEntry[] {
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, at) => (at === 0 ? group : ["separator" as const, ...group]));
}

/** The colours of a palette, the present one marked. */
export function paletteEntries(
  palette: ReadonlyMap<string, string>,
  { palette: colors }: InkTheme,
  present: string | null,
  choose: (key: string) => void,
): readonly MenuEntry[] {
  return [...palette].map(([key, label]) => ({
    label,
    checked: key === present,
    ...(colors[key] === undefined ? {} : { swatch: colors[key] }),
    onSelect: () => choose(key),
  }));
}
