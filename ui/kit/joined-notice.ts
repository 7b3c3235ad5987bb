import { showToast, type ToastOptions } from "./toast";

/**
 * Tells of things that happen one after the other in one notice, which stays until somebody has read it. Several would lie over what
 * the person goes on with.
 */
export function createJoinedNotice<Item>(
  describe: (items: readonly Item[]) => Omit<ToastOptions, "duration" | "onDismiss">,
): (...added: readonly Item[]) => void {
  let items: readonly Item[] = [];
  let dismiss = () => {};
  return (...added) => {
    dismiss();
    items = [...items, ...added];
    dismiss = showToast({
      ...describe(items),
      duration: 0,
      onDismiss({ reason }) {
        if (reason !== "programmatic") items = [];
      },
    });
  };
}
