import { copyTextToClipboard } from "./copy-text";
import { showToast, type ToastAction } from "./toast";

/** The answer to a message about words that may be nowhere else. It stays as long as the clipboard refuses them. */
export function copyTextAction(text: () => string): ToastAction {
  return { label: "Copy text", onClick: () => void copy(text()) };
}

async function copy(text: string): Promise<void> {
  try {
    await copyTextToClipboard(text);
  } catch {
    showToast({
      message: "The clipboard did not take the text.",
      detail: { label: "Show it", text },
      action: copyTextAction(() => text),
      duration: 0,
    });
  }
}
