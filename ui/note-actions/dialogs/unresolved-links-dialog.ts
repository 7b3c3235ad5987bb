/*
 * Lists the link targets that no note answers to and has the data layer lead them to notes that
 * the user picks. `load` reads the groups and the files and draws the rows; a row's menu, or the
 * note picker behind it, records a choice in `chosen`. Nothing is written until `mend` sends the
 * choices together, after which `load` starts afresh with what is left.
 */
import { messageOf } from "../../../shared/error-message";
import { joinPath } from "../../../shared/fs/paths";
import { compareNames } from "../../../shared/name-order";
import { buildElement, shownText } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { type MenuEntry, openMenu } from "../../kit/menu";
import { createModalShell, type ModalShellHandle } from "../../kit/modal-shell";
import { showToast } from "../../kit/toast";
import type { LinkedNoteMeta } from "../../note/links/records";
import type { UnresolvedLinkGroup } from "../../note/links/unresolved-links";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { showTemplatePickerDialog } from "./template-picker";
import "./unresolved-links-dialog.css";

type LinkData = Pick<VaultDataLayer, "listUnresolvedLinks" | "mendUnresolvedLinks" | "listFiles">;

/** Rows are drawn in portions, as far as one scrolls. */
const PORTION = 100;
const NAMED_SOURCES = 3;

/** Shows the links that lead to no note, and lets all that name the same thing lead to a chosen one. */
export function showUnresolvedLinksDialog(data: LinkData): ModalShellHandle {
  const shell = createModalShell({ testIdPrefix: "unresolved-links" });
  // The keys are the group objects themselves, so a choice means something only as long as those
  // groups are the ones shown.
  const chosen = new Map<UnresolvedLinkGroup, string>();
  let groups: readonly UnresolvedLinkGroup[] = [];
  let files: ReadonlyMap<string, LinkedNoteMeta> = new Map();
  const intro = buildElement("p", { class: "quimbel-dialog-message", role: "status", text: "Looking for links…" });
  const list = buildElement("ul", { class: "kit-list", "aria-label": "Links without a note" });
  const change = createButton({ label: "Change links", kind: "primary", onClick: () => void mend() });
  change.disabled = true;
  shell.card.classList.add("unresolved-links-dialog");
  shell.titleEl.textContent = "Links without a note";
  shell.body.append(intro, list);
  shell.body.addEventListener("scroll", () => {
    // More rows come once less than one further view is left below. With a view of 400 and a
    // content height of 3000, that is from a scroll position above 2200.
    if (shell.body.scrollTop + 2 * shell.body.clientHeight > shell.body.scrollHeight) drawMore();
  });
  const close = createButton({ label: "Close", onClick: () => shell.cancel() });
  shell.footer.append(close, change);
  close.focus();
  // Runs on its own, so the caller has the open dialog at once; a failure to read ends up in the
  // intro text.
  void load();
  return shell;

  async function load(): Promise<void> {
    try {
      groups = await data.listUnresolvedLinks();
      files = new Map(data.listFiles().map((file) => [file.id, file]));
    } catch (error) {
      intro.textContent = `The links can't be listed: ${messageOf(error)}`;
      return;
    }
    // The choices belong to the groups before this reading. The rows must go as well, since
    // `drawMore` takes their number as the place to go on from.
    chosen.clear();
    list.replaceChildren();
    intro.textContent =
      groups.length === 0
        ? "Every link leads to a note."
        : "These links name notes that don't exist. Choose the one that was meant, or leave the link for a note that is still to come.";
    drawMore();
  }

  function drawMore(): void {
    // Each group has exactly one row, so the row count is also the index of the next group. Of 250
    // groups, the calls draw 100, 100 and 50, and after that the slice is empty.
    list.append(...groups.slice(list.childElementCount, list.childElementCount + PORTION).map(createRow));
  }

  function createRow(group: UnresolvedLinkGroup): HTMLElement {
    // Reads the choice from `chosen`, so it serves for the first drawing and after each change.
    // The label names the target because many rows may show the same words.
    const show = () => {
      const title = titleOf(chosen.get(group));
      button.textContent = shownText(title ?? "Choose a note…");
      button.setAttribute("aria-label", `${group.target}: ${title ?? "choose a note"}`);
    };
    // Null takes the choice back. The button for changing stays usable as long as some other row
    // still has one.
    const choose = (noteId: string | null) => {
      if (noteId === null) chosen.delete(group);
      else chosen.set(group, noteId);
      show();
      change.disabled = chosen.size === 0;
    };
    const button = createButton({ label: "", small: true, onClick: () => openChoices(group, button, choose) });
    button.classList.add("unresolved-links-choice");
    button.setAttribute("aria-haspopup", "menu");
    show();
    return buildElement(
      "li",
      { class: "unresolved-links-row" },
      buildElement(
        "span",
        { class: "unresolved-links-text" },
        buildElement("span", { text: group.target }),
        buildElement("span", { class: "unresolved-links-sources", text: describeSources(group) }),
      ),
      button,
    );
  }

  function openChoices(group: UnresolvedLinkGroup, button: HTMLElement, choose: (noteId: string | null) => void): void {
    const suggested = group.suggestions.flatMap((note): MenuEntry[] => {
      // A link can only be led to a note here, so suggestions of another kind are left out.
      if (note.kind !== "note") return [];
      const label = note.subdir ? `${note.title} (${note.subdir})` : note.title;
      return [{ label, checked: chosen.get(group) === note.id, onSelect: () => choose(note.id) }];
    });
    openMenu({
      anchor: button,
      label: `Note for “${group.target}”`,
      align: "end",
      entries: [
        ...suggested,
        ...(suggested.length > 0 ? ["separator" as const] : []),
        { label: "Another note…", onSelect: () => void pickNote(choose) },
        ...(chosen.has(group) ? [{ label: "Leave these links", onSelect: () => choose(null) }] : []),
      ],
    });
  }

  async function pickNote(choose: (noteId: string) => void): Promise<void> {
    // The picker keeps the given order until something is typed, hence the sorting. The path on
    // the second line tells notes of the same title apart.
    const items = [...files.values()]
      .map(({ id, title, subdir, filename = title }) => ({ id, title, subdir, detail: joinPath(subdir, filename) }))
      .sort((a, b) => compareNames(a.title, b.title));
    const picked = await showTemplatePickerDialog(items, { heading: "Link to…", placeholder: "Search notes…" });
    // Dismissing the picker leaves an earlier choice as it was.
    if (picked) choose(picked.id);
  }

  async function mend(): Promise<void> {
    // Each chosen group becomes one rule: “Paln” led to the note “p” gives `{ raw: "Paln",
    // targetId: "p" }`.
    const rules = [...chosen].map(([{ target }, targetId]) => ({ raw: target, targetId }));
    // Keeps a second press from sending the same rules while they are being carried out. After a
    // failure the choices are still there, so the button is given back.
    change.disabled = true;
    try {
      const { changedNotes, isComplete } = await data.mendUnresolvedLinks(rules);
      const count = changedNotes === 1 ? "one note" : `${changedNotes} notes`;
      showToast({
        message: isComplete
          ? `Links changed in ${count}.`
          : `Links changed in ${count}. Some notes could not be written and are as they were.`,
      });
    } catch (error) {
      showToast({ message: `The links could not be changed: ${messageOf(error)}` });
      change.disabled = false;
      return;
    }
    // The dialog may have been closed during the writing. The toast still tells the result, but
    // there is no list to renew.
    if (!shell.isClosed()) await load();
  }

  // An id that is not among the files gives null, just as no choice does.
  function titleOf(noteId: string | undefined): string | null {
    return noteId === undefined ? null : (files.get(noteId)?.title ?? null);
  }

  function describeSources({ sourceIds }: UnresolvedLinkGroup): string {
    // Sources without a known title drop out of the names but still count among the others. With
    // five sources and one unknown among the first three, two are named, “and 3 more”.
    const names = sourceIds.slice(0, NAMED_SOURCES).flatMap((id) => titleOf(id) ?? []);
    const others = sourceIds.length - names.length;
    return `In ${names.join(", ")}${others > 0 ? ` and ${others} more` : ""}`;
  }
}
