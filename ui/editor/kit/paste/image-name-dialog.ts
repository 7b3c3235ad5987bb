import { fileNameOf, portableComponentProblem } from "../../../../shared/fs/paths";
import { buildElement } from "../../../kit/build-element";
import { showPromptDialog } from "../../../kit/dialogs";

/** Asks how a picture's file is to be called. Gives the name with its ending, or null when cancelled. */
export async function showImageNameDialog(
  _anchor: HTMLElement | null,
  baseName: string,
  extension: string,
  { heading = "Name this image", subtitle }: { readonly heading?: string; readonly subtitle?: string } = {},
): Promise<string | null> {
  const answer = await showPromptDialog({
    heading,
    ...(subtitle && { message: subtitle }),
    defaultValue: baseName,
    confirmText: "Save",
    validate: (name) => problemOf(name.trim()),
    afterInputNode: buildElement("small", { text: `Saved as a .${extension} file with your attachments.` }),
  });
  if (answer === null) return null;
  const name = answer.trim();
  return name.toLowerCase().endsWith(`.${extension}`) ? name : `${name}.${extension}`;
}

/** What can't be written between the brackets of an embed can't be a name here. */
function problemOf(name: string): string | null {
  if (name === "") return "Type a name.";
  if (/[[\]|#^]/.test(name)) return "A name can't hold [ ] | # or ^.";
  const leaf = fileNameOf(name);
  return portableComponentProblem(leaf) === null ? null : "This name can't be used for a file.";
}
