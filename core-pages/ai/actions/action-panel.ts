/*
 * Shows the assistant's stored actions in a side panel and lets the user undo one of them, note by
 * note. One element holds two views in turn: the list, read afresh on opening and on Back, and the
 * detail of a clicked action with its checkboxes. Undo hands the checked notes to revertAiAction,
 * with the data layer wrapped into the functions it asks for. Notes that the action created and
 * that were changed since need a confirmation first, because undoing them moves them to the trash.
 */
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createIconButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { createIcon } from "../../../ui/kit/icons";
import type { AiActionNote, StoredAiAction } from "../../../ui/records/ai/actions";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { distinctTitle } from "../context/vault-data";
import { changedSinceCreated, revertAiAction } from "./revert";

/**
 * The limit handed to listAiActions. The panel loads no further page, so older actions can't be
 * reached from here.
 */
const SHOWN_ACTIONS = 50;
/**
 * The source that the undo's own writes and deletions carry, which keeps them apart from the
 * versions of the action being undone.
 */
const UNDO = "ai-undo";

type ActionData = Pick<
  VaultDataLayer,
  | "listAiActions"
  | "getFile"
  | "resolveAllForTitle"
  | "delete_"
  | "getVersions"
  | "readVersionText"
  | "restoreVersion"
  | "reviseCanvas"
  | "keepPresentVersion"
  | "update"
>;

/** What the assistant changed, and the way back. */
export class ActionPanel {
  /**
   * The tabindex of -1 lets toggle() focus the panel without making it a tab stop. Focus has to be
   * inside for the Escape handler to hear the key.
   */
  readonly element = buildElement("aside", {
    class: "ai-actions",
    "aria-label": "AI Action History",
    tabindex: "-1",
    hidden: true,
    onKeydown: (event) => {
      if (event.key !== "Escape") return;
      // Keeps the same Escape from reaching handlers further up, which might close something else
      // as well.
      event.stopPropagation();
      this.close();
    },
  });

  constructor(
    private readonly data: ActionData,
    private readonly onClose: () => void,
  ) {}

  toggle(): void {
    if (!this.element.hidden) {
      this.close();
      return;
    }
    // Has to come before focus(), since a hidden element can't take the focus.
    this.element.hidden = false;
    void this.renderAiActionHistory();
    this.element.focus({ preventScroll: true });
  }

  /**
   * Hides the panel but leaves its content in place until the next toggle() renders the list anew.
   * The Close button, Escape and toggle() all end here, so onClose hears of each.
   */
  close(): void {
    this.element.hidden = true;
    this.onClose();
  }

  private async renderAiActionHistory(): Promise<void> {
    const status = buildElement("p", { class: "ai-actions-status", role: "status", text: "Loading…" });
    this.element.replaceChildren(this.header("AI Action History"), status);
    try {
      const actions = await this.data.listAiActions(SHOWN_ACTIONS);
      // The status line also marks this rendering. If another view took its place while the list
      // was being read, it is no longer in the document and the late answer is dropped instead of
      // overwriting that view.
      if (!status.isConnected) return;
      if (actions.length === 0) {
        status.textContent = "No AI actions yet";
        return;
      }
      status.replaceWith(
        buildElement(
          "ul",
          { class: "kit-list" },
          actions.map((action) => buildElement("li", null, this.actionRow(action))),
        ),
      );
    } catch (error) {
      status.textContent = `The history could not be read. ${messageOf(error)}`;
    }
  }

  private header(title: string, back?: HTMLElement): HTMLElement {
    return buildElement(
      "header",
      { class: "ai-actions-header" },
      back,
      buildElement("h2", { text: title }),
      createIconButton({ label: "Close", icon: "close", onClick: () => this.close() }),
    );
  }

  private actionRow(action: StoredAiAction): HTMLElement {
    return buildElement(
      "button",
      { type: "button", class: "kit-row ai-action", onClick: () => this.showAction(action) },
      buildElement(
        "span",
        { class: "ai-action-text" },
        buildElement("span", { text: summarizeAction(action) }),
        buildElement("span", { class: "ai-action-time", text: formatActionTime(action.timestamp) }),
      ),
      createIcon("chevron-right"),
    );
  }

  /**
   * Replaces the list with one action. The checkboxes themselves hold the selection: chosen()
   * reads them, update() derives the state of "All notes" and Undo from them, and run() does the
   * undoing.
   */
  private showAction(action: StoredAiAction): void {
    const { notes, plugins } = action;
    const boxes = notes.map((note) => {
      // The arrow function puts off looking up update, which is declared further down; passing it
      // directly would throw here.
      const box = buildElement("input", { type: "checkbox", onChange: () => update() });
      box.checked = true;
      return { note, box };
    });
    const all = buildElement("input", {
      type: "checkbox",
      onChange: () => {
        // Setting checked from code fires no change event, so update() is called once after the
        // loop.
        for (const { box } of boxes) box.checked = all.checked;
        update();
      },
    });
    const revert = createButton({ label: "Undo", kind: "primary", onClick: () => void run() });
    const status = buildElement("div", { class: "ai-actions-status", role: "status" });
    // Keeps the order of the action's notes, which revertAiAction relies on when it works from the
    // last to the first.
    const chosen = () => boxes.filter(({ box }) => box.checked).map(({ note }) => note);
    const update = () => {
      const { length } = chosen();
      // With two of three notes checked, "All notes" is indeterminate and Undo is enabled; with
      // none checked it is empty and Undo is disabled.
      all.checked = length === boxes.length;
      all.indeterminate = length > 0 && length < boxes.length;
      revert.disabled = length === 0;
    };
    const run = async () => {
      revert.disabled = true;
      // Read once, so that the confirmation and the undoing concern the same notes even if a box
      // changes in between.
      const undone = chosen();
      const changed = changedSinceCreated(undone, (noteId) => this.data.getFile(noteId));
      // Declining cancels the whole run, also for checked notes that were merely updated.
      if (changed.length > 0 && !(await confirmTrash(changed))) {
        update();
        return;
      }
      status.textContent = "Undoing…";
      const { succeeded, failed } = await revertAiAction(action.id, undone, {
        getFile: (noteId) => this.data.getFile(noteId),
        deleteNote: (noteId) => this.data.delete_(noteId, UNDO),
        getVersions: (noteId) => this.data.getVersions(noteId),
        readVersionText: (...args) => this.data.readVersionText(...args),
        restoreVersion: (...args) => this.data.restoreVersion(...args),
        reviseCanvas: (noteId, revise) => this.data.reviseCanvas(noteId, revise, { source: UNDO }),
        removeProperties: async (noteId, names) => {
          // The present version is kept before the update, while it still has the properties about
          // to go.
          await this.data.keepPresentVersion(noteId, UNDO);
          // Names become keys without a value: ["mood"] gives { mood: undefined }.
          const gone = Object.fromEntries(names.map((name) => [name, undefined]));
          await this.data.update(noteId, gone, undefined, UNDO, UNDO);
        },
      });
      status.replaceChildren(
        ...(succeeded > 0
          ? [`${countOf(succeeded, "note")} as before. What was there until now is in History or Trash.`]
          : []),
        ...failed.map(({ title, error }) =>
          buildElement("p", { class: "ai-actions-failure", text: `${title}: ${error}` }),
        ),
      );
      // Enables Undo again while boxes are checked, so notes that failed can be tried once more.
      update();
    };
    const back = createIconButton({
      label: "Back",
      icon: "arrow-left",
      onClick: () => void this.renderAiActionHistory(),
    });
    // An action that touched only plugins gets neither checkboxes nor an Undo button, just a line
    // for each plugin.
    this.element.replaceChildren(
      this.header(formatActionTime(action.timestamp), back),
      buildElement("p", { class: "ai-actions-status", text: `${summarizeAction(action)}.` }),
      ...(notes.length > 0
        ? [
            buildElement(
              "label",
              { class: "kit-check ai-actions-all" },
              all,
              buildElement("span", { text: "All notes" }),
            ),
            buildElement(
              "ul",
              { class: "kit-list ai-actions-notes" },
              boxes.map(({ note, box }) =>
                buildElement(
                  "li",
                  null,
                  buildElement(
                    "label",
                    { class: "kit-check" },
                    box,
                    buildElement("span", {
                      class: "ai-actions-title",
                      text: distinctTitle(this.data, note.id) ?? (note.title || note.id),
                    }),
                    buildElement("span", { class: "kit-chip", text: note.op === "create" ? "created" : "changed" }),
                  ),
                ),
              ),
            ),
            buildElement("div", { class: "ai-actions-foot" }, revert),
          ]
        : []),
      ...plugins.map(({ pluginId, op }) =>
        buildElement("p", { class: "ai-actions-status", text: `${pluginId}: ${op}` }),
      ),
      status,
    );
    update();
    // The clicked row has just been removed together with its focus. Moving it to Back keeps the
    // keyboard inside the panel.
    back.focus();
  }
}

function confirmTrash(notes: readonly AiActionNote[]): Promise<boolean> {
  const names = notes.map(({ id, title }) => `“${title || id}”`).join(", ");
  const [was, it] = notes.length === 1 ? ["was", "it"] : ["were", "them"];
  return showConfirmDialog({
    heading: `Move ${countOf(notes.length, "changed note")} to Trash?`,
    message: `${names} ${was} changed since the assistant created ${it}. Undo takes all that was written there, too.`,
    confirmText: "Move to Trash",
    cancelText: "Cancel",
    danger: true,
  });
}

/**
 * Two created notes, one updated and one plugin give "2 created, 1 updated, 1 customization".
 * Parts with a count of zero are false and get filtered out.
 */
export function summarizeAction({ notes, plugins }: Pick<StoredAiAction, "notes" | "plugins">): string {
  const withOp = (op: string) => notes.filter((note) => note.op === op).length;
  const [created, updated] = [withOp("create"), withOp("update")];
  const parts = [
    created > 0 && `${created} created`,
    updated > 0 && `${updated} updated`,
    plugins.length > 0 && countOf(plugins.length, "customization"),
  ].filter(Boolean);
  // Reached when no part is left, as for an action without notes and plugins, which reads "0
  // files".
  return parts.join(", ") || `${notes.length} files`;
}

function formatActionTime(timestamp: string): string {
  const date = new Date(timestamp);
  // A timestamp that can't be parsed is shown as it was stored, rather than as "Invalid Date".
  if (Number.isNaN(date.getTime())) return timestamp;
  const day = date.toLocaleDateString(undefined, { month: "short", day: "numeric", year: "numeric" });
  return `${day} ${date.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" })}`;
}
