import { buildElement } from "./build-element";

/** Puts a text on the clipboard. Fails with "Copy command failed" where the page may not do that. */
export async function copyTextToClipboard(text: string): Promise<void> {
  if (typeof navigator.clipboard?.writeText === "function") {
    await navigator.clipboard.writeText(text);
    return;
  }
  const area = buildElement("textarea", {
    readonly: true,
    "aria-hidden": "true",
    tabindex: "-1",
    style: "position: fixed; top: -9999px; opacity: 0",
  });
  area.value = text;
  const focused = document.activeElement;
  document.body.append(area);
  try {
    area.select();
    if (!document.execCommand?.("copy")) throw new Error("Copy command failed");
  } finally {
    area.remove();
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  }
}
