/*
 * Shows a configuration as text in a dialog and answers with the configuration to store. The text
 * read at opening is kept as the base. On Apply the text is read a second time, and the edits are
 * merged as changes from the base over what is stored by then. The promise gives null on
 * cancelling or when the text wasn't touched, so the caller has something to store only after a
 * real edit.
 */
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { keepsWrittenText } from "../kit/dialogs";
import { type ModalShellHandle, openModalFrame } from "../kit/modal-shell";
import type { TypingPlace } from "../note-session/half-typed";
import { keepDialogField } from "../note-session/half-typed-field";
import { normalizeSearchConfig, parseSearchConfig, type SearchConfig } from "../records/search/search-config";
import { withLaterChanges } from "../sync/merge/json-merge";

/** Lets a configuration be edited as text. Null when it is left as it was. What others change meanwhile stays. */
export function showEditSourceModal(readText: () => string, place: TypingPlace): Promise<SearchConfig | null> {
  const text = readText();
  const configOf = (source: string) => parseSearchConfig(source).config;
  return new Promise((resolve) => {
    const shell: ModalShellHandle = openModalFrame({
      testIdPrefix: "search-source",
      dismissOnPress: false,
      onCancel: () => resolve(null),
      onBeforeEscape: () => keepsWrittenText(shell),
    });
    const source = buildElement("textarea", {
      class: "kit-input quimbel-search-source",
      "aria-label": "Source",
      spellcheck: "false",
      rows: 20,
      // Uses status and apply, which are declared further down. That works because it runs only on
      // input, when both exist.
      onInput: () => {
        const { error } = parseSearchConfig(source.value);
        status.textContent = error ?? "";
        // Blank text can't be applied, even if parsing reports no error for it.
        apply.disabled = error !== null || source.value.trim() === "";
      },
    });
    const status = buildElement("p", { class: "quimbel-dialog-status", role: "status", "data-kind": "error" });
    const apply = createButton({
      label: "Apply",
      kind: "primary",
      onClick: () => {
        // The text is parsed again at the press, so what is applied is what the field holds now.
        const { config, error } = parseSearchConfig(source.value);
        if (error !== null) return;
        shell.close();
        // The texts are compared exactly. A changed space alone already counts as an edit and goes
        // through the merge.
        const isSame = source.value === text;
        // The order of the three matters: the base, the edited configuration, then what is stored
        // now. With the base in place of the last one, changes made meanwhile would be lost.
        resolve(isSame ? null : normalizeSearchConfig(withLaterChanges(configOf(text), config, configOf(readText()))));
      },
    });
    source.value = text;
    shell.titleEl.textContent = "Edit source";
    shell.body.append(source, status);
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), apply);
    keepDialogField(source, place);
    source.focus();
    // Assigning the value leaves the cursor at the end of the text, so it is put back to the
    // start.
    source.setSelectionRange(0, 0);
  });
}
