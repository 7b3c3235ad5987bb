import { createButton } from "../../shell/kit/controls";
import { createModalShell } from "../../shell/kit/modal-shell";
import { createAiSettings } from "./ai-settings";

/** Shows the settings of models and translation by themselves. Each change holds at once. */
export function showAiSettingsDialog(): void {
  const settings = createAiSettings();
  const shell = createModalShell({ testIdPrefix: "ai-settings", onCancel: () => settings.destroy() });
  shell.titleEl.textContent = "Models and translation";
  shell.card.classList.add("auth-modal-card--growing");
  shell.body.append(settings.element);
  shell.footer.append(createButton({ label: "Done", kind: "primary", onClick: () => shell.cancel() }));
  settings.element.querySelector("input")?.focus();
}
