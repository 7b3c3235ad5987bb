import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import { showToast } from "../../kit/toast";
import { foldText } from "../../search/fold-text";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { focusMistake } from "../properties/property-control-adapter";
import { createPropertyEditorHost } from "../properties/property-editor-host";
import {
  BULK_PROPERTY_SECTIONS,
  type BulkItem,
  type BulkPropertyDescriptor,
  createBulkPropertyRow,
} from "./bulk-property-row";
import "./property-selection-bar.css";
// The editor of text values is made of the note editor's extensions.
import "../note-editor/create-editor";

export interface BulkPropertyOptions {
  readonly vault: VaultDataLayer | null;
  /** The selected items. */
  readonly rows: readonly BulkItem[];
  readonly properties: readonly BulkPropertyDescriptor[];
  readonly heading: string;
  /**
   * Gets the new value of each property that was ticked. Those in `added` come to what each item has there. What it
   * fails with is told to the person, and so is how many items are done, which `onProgress` hears. From then on the
   * person can cancel: it answers false when the rest is to stay as it is.
   */
  readonly onApply: (
    values: Readonly<Record<string, unknown>>,
    added: ReadonlySet<string>,
    onProgress: (done: number) => boolean,
  ) => unknown;
}

/** What is done sooner needs no word about how far it is. */
const SLOW_MS = 600;
const BETWEEN_WORDS_MS = 100;

/** Gives selected items the same values. Resolves when the dialog closes: true once the values were applied. */
export function showBulkPropertyDialog(options: BulkPropertyOptions): Promise<boolean> {
  return new Promise((resolve) => {
    const host = createPropertyEditorHost({ vault: options.vault });
    const shell = openModalFrame({
      testIdPrefix: "bulk-properties",
      dismissOnPress: false,
      onCancel: () => finish(false),
      onBeforeEscape: () => isApplying,
    });
    let isApplying = false;
    let isStopped = false;
    /** A tag that was begun counts once the field is left, which a press on "Apply" does. */
    let isTyping = false;
    const rows = options.properties.map((property) => createBulkPropertyRow(property, options.rows, host, showState));
    const search = buildElement("input", {
      type: "search",
      class: "kit-input",
      placeholder: "Find a property",
      "aria-label": "Find a property",
      onInput: filter,
    });
    const groups = [
      { heading: "", rows: rows.filter(({ section }) => section === undefined) },
      ...BULK_PROPERTY_SECTIONS.map(([name, heading]) => ({
        heading,
        rows: rows.filter(({ section }) => section === name),
      })),
    ]
      .filter((group) => group.rows.length > 0)
      .map((group) => ({
        ...group,
        element: buildElement(
          "section",
          { class: "quimbel-property-dialog__section", "aria-label": group.heading || options.heading },
          group.heading && buildElement("h3", { text: group.heading }),
          group.rows.map(({ row }) => row),
        ),
      }));
    const problem = buildElement("p", { class: "kit-notice kit-notice--danger", role: "alert", hidden: true });
    const progress = buildElement("p", { class: "kit-field-hint quimbel-property-dialog__progress", role: "status" });
    const cancel = createButton({ label: "Cancel", onClick: () => (isApplying ? stop() : shell.cancel()) });
    const apply = createButton({ label: "Apply", kind: "primary", onClick: () => void submit() });

    shell.card.classList.add("quimbel-property-dialog");
    shell.titleEl.textContent = options.heading;
    shell.body.append(search, ...groups.map(({ element }) => element), problem);
    shell.footer.append(progress, cancel, apply);
    shell.body.addEventListener("input", ({ target }) => {
      isTyping = target instanceof HTMLInputElement && target.type === "text" && target.value.trim() !== "";
      showState();
    });
    showState();
    search.focus();

    function filter(): void {
      const text = foldText(search.value.trim());
      for (const { rows: members, element } of groups) {
        for (const { row, searchText } of members) row.hidden = !searchText.includes(text);
        element.hidden = members.every(({ row }) => row.hidden);
      }
    }

    function showState(): void {
      apply.disabled = isApplying || !(isTyping || rows.some((row) => row.enabled()));
    }

    function stop(): void {
      isStopped = true;
      cancel.disabled = true;
      progress.textContent = "Stopping…";
    }

    async function submit(): Promise<void> {
      host.flush();
      if (focusMistake(shell.body)) return;
      const chosen = rows.filter((row) => row.enabled());
      const values = Object.fromEntries(chosen.map((row) => [row.key, row.value()]));
      const added = new Set(chosen.filter((row) => row.isAddition()).map(({ key }) => key));
      if (isApplying || Object.keys(values).length === 0) return;
      isApplying = true;
      isStopped = false;
      problem.hidden = true;
      cancel.disabled = true;
      showState();
      let nextWord = performance.now() + SLOW_MS;
      try {
        await options.onApply(values, added, (done) => {
          if (isStopped) return false;
          cancel.disabled = false;
          if (performance.now() < nextWord) return true;
          nextWord = performance.now() + BETWEEN_WORDS_MS;
          progress.textContent = `${done.toLocaleString()} of ${options.rows.length.toLocaleString()} done…`;
          return true;
        });
        shell.close();
        finish(true);
      } catch (error) {
        problem.textContent = (error instanceof Error && error.message) || "The values could not be applied.";
        problem.hidden = false;
        if (shell.isClosed()) showToast({ message: problem.textContent });
      } finally {
        isApplying = false;
        progress.textContent = "";
        cancel.disabled = false;
        showState();
      }
    }

    function finish(applied: boolean): void {
      host.destroy();
      for (const row of rows) row.destroy();
      resolve(applied);
    }
  });
}
