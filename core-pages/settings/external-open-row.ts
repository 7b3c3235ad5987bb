/*
 * Offers one button that clears the remembered skips of the question asked before a file opens in
 * another app, and confirms it beside the button.
 */
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { createSettingsRow } from "../../ui/kit/settings/controls";
import { clearExternalOpenSkipConfirmations, isExternalFileOpenAvailable } from "../../ui/viewers/external-file-open";

/** Takes back every "Don't ask again" that was said when a file went to another application. */
export function createExternalOpenRow(): HTMLElement | null {
  // Null stands for no row at all, and the caller has to cope with it.
  if (!isExternalFileOpenAvailable()) return null;
  // In the page and empty from the start, so that screen readers can announce the text put into it
  // later.
  const done = buildElement("span", { class: "settings-hint", role: "status" });
  const ask = createButton({
    label: "Ask again",
    small: true,
    onClick: () => {
      clearExternalOpenSkipConfirmations();
      done.textContent = "Every kind of file asks again.";
    },
  });
  return createSettingsRow(
    "Files opened in other apps",
    "Ask before each kind of file again, also where you chose not to be asked.",
    buildElement("div", null, done, " ", ask),
    { id: "external-open-questions", keywords: "default app confirmation word excel office external" },
  );
}
