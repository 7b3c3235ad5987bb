/*
 * Asks in a modal dialog by which field and in which direction a folder's files are sorted, and
 * hands the answer to the caller without storing it. The two selects are the only state: choosing
 * a field relabels the directions but keeps the one that is set. Apply and Enter read both
 * selects, close the frame and resolve the promise with the result. The button for the default
 * resolves it with a marker instead, and cancelling with null.
 */
import { buildElement } from "../kit/build-element";
import { createButton, createField, createSelect } from "../kit/controls";
import { openModalFrame } from "../kit/modal-shell";
import "./file-sort-dialog.css";

export interface FileSort {
  readonly field: "name" | "updated" | "created";
  readonly direction: "asc" | "desc";
}

export interface FileSortDialogOptions {
  readonly folderLabel?: string;
  /**
   * Either part may be missing: the dialog then starts with "name" or "asc".
   */
  readonly sort?: Partial<FileSort> | null;
  /** The folder has a sorting of its own to go back from. */
  readonly canUseDefault?: boolean;
}

const FIELDS: readonly (readonly [FileSort["field"], string])[] = [
  ["name", "Name"],
  ["updated", "Last updated"],
  ["created", "Created"],
];

/** Asks how the files of a folder are sorted. Null when cancelled. */
export function showFileSortDialog(
  options: FileSortDialogOptions = {},
): Promise<FileSort | { readonly useDefault: true } | null> {
  const { folderLabel = "Vault root", sort, canUseDefault = false } = options;
  return new Promise((resolve) => {
    const shell = openModalFrame({
      testIdPrefix: "file-sort-dialog",
      onCancel: () => resolve(null),
      onKey(event) {
        // On a button Enter presses that button.
        if (event.key !== "Enter" || event.target instanceof HTMLButtonElement) return false;
        // Keeps the Enter that applies from doing anything else in the select or the page behind.
        event.preventDefault();
        event.stopPropagation();
        apply();
        return true;
      },
    });
    const field = createSelect({
      choices: FIELDS,
      value: FIELDS.find(([known]) => known === sort?.field)?.[0] ?? "name",
      label: "Sort files by",
      // `order` is declared further down, which works because this runs only on a later choice.
      // Passing its value on keeps the direction.
      onChoose: () => showOrders(order.value),
    });
    const order = buildElement("select", { class: "kit-input", "aria-label": "File sort order" });
    // Fills the still empty select, and reads the field for its labels, so both selects must exist
    // by now.
    showOrders(sort?.direction);

    shell.overlay.classList.add("file-sort-dialog-overlay");
    shell.card.classList.add("file-sort-dialog");
    shell.titleEl.textContent = "Sort files";
    shell.body.append(
      buildElement("p", { class: "file-sort-dialog-target", text: `Folder: ${folderLabel}` }),
      buildElement(
        "div",
        { class: "file-sort-dialog-fields" },
        createField("Sort by", field),
        createField("Order", order),
      ),
    );
    shell.footer.classList.add("file-sort-dialog-actions");
    const useDefault = createButton({ label: "Use default", onClick: () => finish({ useDefault: true }) });
    useDefault.classList.add("file-sort-dialog-default");
    shell.footer.append(
      ...(canUseDefault ? [useDefault] : []),
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({ label: "Apply", kind: "primary", onClick: apply }),
    );
    field.focus();

    function showOrders(direction: string | undefined): void {
      const [up, down] = field.value === "name" ? ["A to Z", "Z to A"] : ["Oldest first", "Newest first"];
      order.replaceChildren(
        buildElement("option", { value: "asc", text: up }),
        buildElement("option", { value: "desc", text: down }),
      );
      // Replacing the options loses the selection, so it is set again. With "desc", "Z to A"
      // becomes "Newest first" when the field changes from name to created; anything but "desc"
      // counts as "asc".
      order.value = direction === "desc" ? "desc" : "asc";
    }

    function apply(): void {
      finish({ field: field.value as FileSort["field"], direction: order.value as FileSort["direction"] });
    }

    function finish(answer: FileSort | { readonly useDefault: true }): void {
      // Only the first resolve counts, so closing must not run onCancel, or the caller would get
      // null.
      shell.close();
      resolve(answer);
    }
  });
}
