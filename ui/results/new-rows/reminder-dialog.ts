/*
 * Opens a modal with a message, a checkbox and two buttons, and turns the way it is left into one
 * answer. Nothing is stored here: honouring dontRemind is up to the caller.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";

export interface ReminderAnswer {
  readonly confirmed: boolean;
  readonly dontRemind: boolean;
}

/** Asks something that the person can choose never to be asked again in this view. */
export function confirmWithReminder(options: {
  readonly heading: string;
  readonly message: string;
  readonly confirmText: string;
  readonly cancelText: string;
}): Promise<ReminderAnswer> {
  return new Promise((resolve) => {
    const shell = openModalFrame({
      testIdPrefix: "quimbel-reminder",
      // Cancelling drops the tick. Even with the box ticked the answer has dontRemind false, so a
      // question can be silenced only together with a yes.
      onCancel: () => resolve({ confirmed: false, dontRemind: false }),
    });
    const box = buildElement("input", { type: "checkbox" });
    const confirm = createButton({
      label: options.confirmText,
      kind: "primary",
      onClick: () => {
        shell.close();
        resolve({ confirmed: true, dontRemind: box.checked });
      },
    });
    shell.titleEl.textContent = options.heading;
    shell.body.append(
      buildElement("p", { class: "quimbel-dialog-message", text: options.message }),
      buildElement("label", { class: "kit-check" }, box, "Don’t remind me again for this table"),
    );
    shell.footer.append(createButton({ label: options.cancelText, onClick: () => shell.cancel() }), confirm);
    confirm.focus();
  });
}
