import { showPromptDialog } from "../../kit/dialogs";
import type { QueryVault } from "./search-query-autocomplete";
import { createSearchQueryControl } from "./search-query-control";
import { toggleSearchSyntaxHelp } from "./syntax-help";

export interface SearchQueryDialogOptions {
  readonly vault: QueryVault;
  readonly heading?: string;
  readonly message?: string;
  readonly defaultValue?: string;
  readonly placeholder?: string;
  readonly confirmText?: string;
  readonly cancelText?: string;
  /** A text that isn't empty says why the query can't be taken. */
  validate?(value: string): string | null | undefined;
  /** Writes the query. The dialog closes after that, and keeps it when that fails. */
  readonly save?: ((query: string) => Promise<unknown>) | undefined;
}

/** Asks for a query. Null when it is cancelled. */
export function showSearchQueryDialog({
  vault,
  heading = "Search query",
  message = "",
  defaultValue = "",
  placeholder = "type:note tag:work",
  confirmText = "Apply",
  cancelText = "Cancel",
  validate,
  save,
}: SearchQueryDialogOptions): Promise<string | null> {
  return showPromptDialog({
    heading,
    message,
    defaultValue,
    placeholder,
    confirmText,
    cancelText,
    ...(validate && { validate }),
    save,
    width: "clamp(400px, 80vw, 1100px)",
    maxWidth: "96vw",
    onInputReady: (input) => createSearchQueryControl(input, { vault }),
    onHelp: (button) => toggleSearchSyntaxHelp(button),
  });
}
