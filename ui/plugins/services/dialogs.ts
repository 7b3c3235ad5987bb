/*
 * Lets plug-ins open the application's dialogs and pickers and hands back the answer. Each method
 * checks its input first, then passes `begin`, which counts the question and may hold it back
 * while somebody types, and only then opens a dialog. Input that is refused therefore uses up no
 * question. The pickers share `choose`, which gathers the choices after that wait. Every dialog
 * gets the signal of the activation's scope, so it closes when the plug-in ends.
 */
import { buildElement } from "../../kit/build-element";
import { showConfirmDialog, showPromptDialog } from "../../kit/dialogs";
import { createIcon } from "../../kit/icons";
import { whenTypingRests } from "../../kit/typing-pause";
import { showTemplatePickerDialog } from "../../note-actions/dialogs/template-picker";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { isBoundedProse } from "../../records/plugin-api/text-rules";
import { pluginError } from "./errors";
import type { PluginService } from "./service-context";
import { listFileChoices, listFolderChoices, listNoteChoices, type VaultChoice } from "./vault-choices";

const { displayNameCharacters: LABEL, descriptionCharacters: MESSAGE } = PLUGIN_LIMITS;
const MAX_EXTENSIONS = 32;
const TONES = ["info", "warning", "error"];
/**
 * Line breaks and tabs are among these, so the answer to a prompt is a single line.
 */
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/** Asks people something for a plug-in. Of the vault it gets what somebody chose, and no list. */
export const dialogsService: PluginService = ({ activation, vault, host, questions, jobs }) => {
  // A dialog of a plug-in that ends closes without an answer.
  const { signal } = activation.scope;
  const { id: pluginId, name: pluginName } = activation.plugin;
  /** Gives whether the question comes out of nowhere, as from a job or a clock. Then it tears nobody out of a word. */
  const begin = async (): Promise<boolean> => {
    // Comes before any waiting, so that questions asked in one go are all counted. When it throws,
    // nothing has been shown yet.
    questions.take(pluginId);
    // While a job runs, `lastRun` describes that very run. Nothing tells which part of the plug-in
    // asks, so one running job that wasn't started by hand marks every question.
    const isOfJob = jobs.inspect(pluginId).statuses.some(({ running, lastRun }) => {
      return running && lastRun?.reason !== "manual";
    });
    const isUnasked = isOfJob || host.typing.isInWord;
    // Has to come after the count and before the dialog, which would otherwise take the focus in
    // the middle of a word.
    if (isUnasked) await whenTypingRests();
    // The work is empty; what matters is that `vault.run` goes through. If it rejects, the
    // question ends here without a dialog.
    await vault.run(() => undefined);
    return isUnasked;
  };
  const choose = async (
    { title, query = "" }: { readonly title: string; readonly query?: string },
    list: () => Promise<readonly VaultChoice[]>,
  ): Promise<string | null> => {
    await begin();
    // Listed only after `begin`, which may have waited for a while, so that the choices aren't
    // older than the dialog.
    const choices = await list();
    const options = { heading: title, placeholder: "Search…", searchesDetails: true, query, signal };
    return (await showTemplatePickerDialog(choices, options))?.value ?? null;
  };
  return {
    async "dialogs.message"({ title, message, tone = "info" }) {
      if (!TONES.includes(tone)) throw pluginError("invalid-input", "Message tone is invalid.");
      checkTexts([
        ["Message title", title, LABEL],
        ["Message text", message, MESSAGE],
      ]);
      // Plain information goes in as text, while a warning or an error gets a body with an icon.
      const text =
        tone === "info" ? { message } : { bodyNode: createNotice(tone === "error" ? "error" : "warning", message) };
      await begin();
      await showConfirmDialog({ heading: title, ...text, confirmText: "OK", signal });
    },
    async "dialogs.confirm"(options) {
      const { title, message = "", confirmLabel = "Confirm", cancelLabel = "Cancel", destructive = false } = options;
      checkTexts([
        ["Confirmation title", title, LABEL],
        ["Confirmation message", message, MESSAGE],
        ["Confirmation label", confirmLabel, LABEL],
        ["Cancellation label", cancelLabel, LABEL],
      ]);
      // Kept, unlike in the other methods, because a yes may set something off: a question nobody
      // expected is shown with more care.
      const isUnasked = await begin();
      const texts = { heading: title, confirmText: confirmLabel, cancelText: cancelLabel };
      const look = { ...texts, danger: destructive, safeChoice: true as const, signal };
      // Nobody expects one that comes out of nowhere.
      return showConfirmDialog({ ...look, message, careful: isUnasked });
    },
    async "dialogs.prompt"(options) {
      const { title, message = "", defaultValue = "", placeholder = "", maxLength = MESSAGE } = options;
      const { confirmLabel = "OK", cancelLabel = "Cancel" } = options;
      // Has to come before the texts are checked, as `maxLength` is itself the limit for the
      // default value.
      if (maxLength < 1 || maxLength > MESSAGE) throw pluginError("invalid-input", "Prompt maxLength is invalid.");
      checkTexts([
        ["Prompt title", title, LABEL],
        ["Prompt message", message, MESSAGE],
        ["Prompt default value", defaultValue, maxLength],
        ["Prompt placeholder", placeholder, LABEL],
        ["Prompt confirmation label", confirmLabel, LABEL],
        ["Prompt cancellation label", cancelLabel, LABEL],
      ]);
      await begin();
      return showPromptDialog({
        ...{ heading: title, message, defaultValue, placeholder, signal },
        ...{ confirmText: confirmLabel, cancelText: cancelLabel },
        // It could ask for a password as if the application did.
        afterInputNode: buildElement("small", { text: `What you enter goes to the plugin “${pluginName}”.` }),
        // Null means valid. The value is judged untrimmed: with a limit of 5, “longer” is refused
        // and “ ok ” passes with its spaces.
        validate: (value) =>
          isBoundedProse(value, maxLength) && !CONTROL_CHARACTER.test(value)
            ? null
            : "Enter a valid value within the length limit.",
      });
    },
    async "pickers.note"({ title = "Choose note", query } = {}) {
      checkTexts([["Note picker query", query, LABEL]]);
      // An empty or absent query is left out altogether, and `choose` puts in its own default.
      return choose({ title, ...(query && { query }) }, () => vault.run(listNoteChoices));
    },
    async "pickers.folder"({ title = "Choose folder", query } = {}) {
      checkTexts([["Folder picker query", query, LABEL]]);
      return choose({ title, ...(query && { query }) }, () => vault.run(listFolderChoices));
    },
    async "pickers.asset"({ title = "Choose asset", query, extensions = [] } = {}) {
      checkTexts([["Asset picker query", query, LABEL]]);
      // “ .Pdf ” becomes “pdf”. Just one leading dot goes, so “..pdf” keeps the other and is
      // refused below. An empty list passes.
      const wanted = extensions.map((extension) => extension.trim().toLowerCase().replace(/^\./, ""));
      if (wanted.length > MAX_EXTENSIONS || !wanted.every((extension) => /^[a-z0-9]{1,32}$/.test(extension))) {
        throw pluginError("invalid-input", "Asset picker extensions are invalid.");
      }
      return choose({ title, ...(query && { query }) }, () => vault.run((data) => listFileChoices(data, wanted)));
    },
  };
};

/**
 * Throws at the first text that fails, with its name in the message. A text left undefined counts
 * as empty.
 */
function checkTexts(
  texts: readonly (readonly [name: string, text: string | undefined, maxCharacters: number])[],
): void {
  for (const [name, text = "", maxCharacters] of texts) {
    if (!isBoundedProse(text, maxCharacters)) throw pluginError("invalid-input", `${name} is too long.`);
  }
}

/**
 * The icon is called “error” where the style class says “danger”, hence the two names for one
 * kind.
 */
function createNotice(kind: "warning" | "error", message: string): HTMLElement {
  const tone = kind === "error" ? "danger" : "warning";
  return buildElement(
    "div",
    { class: `kit-notice kit-notice--${tone}` },
    createIcon(kind),
    buildElement("p", { text: message }),
  );
}
