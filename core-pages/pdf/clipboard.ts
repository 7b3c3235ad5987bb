import { buildElement } from "../../ui/shell/kit/build-element";

/** Whether the text reached the clipboard. A system that refuses it makes this fail. */
export async function copyTextToClipboard(text: string): Promise<boolean> {
  if (navigator.clipboard?.writeText) {
    await navigator.clipboard.writeText(text);
    return true;
  }
  const field = buildElement("textarea", { style: "position: fixed; opacity: 0", "aria-hidden": "true" });
  field.value = text;
  document.body.append(field);
  try {
    field.select();
    return document.execCommand("copy");
  } finally {
    field.remove();
  }
}
