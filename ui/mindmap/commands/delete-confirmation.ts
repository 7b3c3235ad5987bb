/** What the dialog says before headings or text are deleted on a map. */
export interface DeleteConfirmation {
  readonly heading: string;
  readonly message: string;
  readonly confirmText: string;
  readonly cancelText: string;
}

/**
 * The count is looked at first: from two items on, the flag has no effect, as the plural message
 * names nested headings anyway. For a single item the flag changes the message alone, and a
 * missing flag counts as false, which gives the short question.
 */
export function mindmapDeleteConfirmation(
  { requiresConfirmation = false }: { readonly requiresConfirmation?: boolean },
  count = 1,
): DeleteConfirmation {
  if (count > 1) {
    return {
      heading: `Delete ${count} items?`,
      message: "This removes the selected headings and text, with their bodies and all nested headings.",
      confirmText: `Delete ${count} items`,
      cancelText: "Cancel",
    };
  }
  return {
    heading: "Delete heading?",
    message: requiresConfirmation
      ? "This removes the heading, its body, and all nested headings."
      : "Delete this heading section?",
    confirmText: "Delete heading",
    cancelText: "Cancel",
  };
}
