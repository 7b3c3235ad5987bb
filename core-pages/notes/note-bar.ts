/*
 * Fills the bar above a note with its title, buttons and a More menu, according to what the note's
 * extras offer. setExtras has to come first: it stores the list and makes the buttons, which
 * refresh then shows or hides as availability changes. The menu is put together anew at each
 * press, from whatever has no visible button at that moment.
 */
import type { EditorPane } from "../../ui/editor/pane/contracts";
import { buildElement } from "../../ui/kit/build-element";
import { createIconButton } from "../../ui/kit/controls";
import { type MenuEntry, openMenu } from "../../ui/kit/menu";
import { pluginNoteActionEntries } from "../../ui/note-actions/plugin-note-actions";
import type { NoteAction, NoteExtra } from "./contracts";

/** Puts the title and what can be done with a note into the bar above it. */
export function createNoteBar(noteId: string, pane: EditorPane, title: string) {
  const buttons = new Map<NoteAction, HTMLElement>();
  const titleElement = buildElement("span", { class: "notes-bar-title", "aria-hidden": "true", text: title });
  const more = createIconButton({
    label: "More",
    icon: "more",
    onClick: showMenu,
    attributes: { "aria-haspopup": "menu" },
  });
  const actionsElement = buildElement("div", { class: "notes-bar-actions" }, more);
  const bar = pane.getContextEl();
  bar.append(titleElement, actionsElement);

  const main = pane.getMainEl();
  const heading = main.querySelector(".inline-filename-header-input");
  // Marks the bar as titled while the note's own heading is scrolled out of the main element.
  // Without a heading nothing is observed.
  const sight = new IntersectionObserver(
    ([entry]) => bar.classList.toggle("notes-bar--titled", entry?.isIntersecting === false),
    { root: main },
  );
  if (heading) sight.observe(heading);

  let extras: readonly NoteExtra[] = [];

  const offeredExtras = () => {
    // One extra that hides the text is enough to withdraw all those marked as being for the text.
    const isTextHidden = extras.some((extra) => extra.hidesText?.());
    return extras.filter(({ isForText }) => !(isForText && isTextHidden));
  };
  const offeredActions = () => offeredExtras().flatMap(({ actions = [] }) => actions);

  function refresh(): void {
    const offered = new Set(offeredExtras());
    for (const extra of extras) if (extra.isForText && extra.barElement) extra.barElement.hidden = !offered.has(extra);
    // Actions are compared by identity, here and in the button map, so an extra has to keep the
    // same action objects between calls.
    const actions = new Set(offeredActions());
    // What has no button is asked when the menu opens: some of it looks through the vault.
    for (const [action, button] of buttons) {
      button.hidden = !actions.has(action) || !isAvailable(action);
      if (action.isOn) button.setAttribute("aria-pressed", String(action.isOn()));
    }
  }

  function showMenu(): void {
    // An extra without a bar element counts as out of sight, so its entries are always listed
    // while it is offered.
    const entries: MenuEntry[] = offeredExtras().flatMap(({ barElement, menuEntries }) =>
      menuEntries && !isInSight(barElement) ? [...menuEntries(), "separator"] : [],
    );
    const own = offeredActions()
      .filter((action) => isAvailable(action) && !isInSight(buttons.get(action)))
      .map(
        ({ label, icon, isOn, run }): MenuEntry => ({
          label,
          icon,
          ...(isOn && { checked: isOn() }),
          onSelect: run,
        }),
      );
    entries.push(...own, ...pluginNoteActionEntries(noteId, "editor"));
    const { left, bottom } = more.getBoundingClientRect();
    // The tree of files knows what can be done with a file; the note's own entries come first.
    const request = new CustomEvent("quimbel:file-contextmenu", {
      cancelable: true,
      detail: { kind: "meta", id: noteId, x: left, y: bottom, items: entries },
    });
    // dispatchEvent returns false once a listener has called preventDefault, so this menu opens
    // only if nobody took the request over.
    if (window.dispatchEvent(request)) openMenu({ anchor: more, label: "Note", entries, align: "end" });
  }

  return {
    refresh,
    setTitle(text: string) {
      titleElement.textContent = text;
    },
    setExtras(list: readonly NoteExtra[]) {
      extras = list;
      // Bar elements go to the front and buttons right before More, which stays last. Meant for
      // one call per bar, as earlier buttons aren't taken out.
      actionsElement.prepend(...list.flatMap(({ barElement }) => barElement ?? []));
      for (const action of list.flatMap((extra) => extra.actions ?? [])) {
        const { label, icon, inBar, isOn, run } = action;
        if (!inBar || !icon) continue;
        const button = createIconButton({ label, icon, pressed: isOn?.(), onClick: run });
        buttons.set(action, button);
        more.before(button);
      }
      refresh();
    },
    destroy: () => sight.disconnect(),
  };
}

function isAvailable(action: NoteAction): boolean {
  // An action without this check counts as available.
  return action.isAvailable?.() !== false;
}

/** The style sheet takes buttons out of a narrow bar; the menu has them then. */
function isInSight(button: HTMLElement | undefined): boolean {
  // An element that is hidden by display: none, or isn't in the document, has no client rects.
  return button !== undefined && button.getClientRects().length > 0;
}
