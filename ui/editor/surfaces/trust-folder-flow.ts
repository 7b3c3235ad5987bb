import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { type FolderAccess, type FolderSnapshot, fingerprintFolder } from "../../../shared/html-embed/folder-snapshot";
import { buildElement } from "../../kit/build-element";
import { showConfirmDialog } from "../../kit/dialogs";
import { formatSize } from "../../kit/format-size";
import { showToast } from "../../kit/toast";
import { saveFolderTrust } from "./folder-trust";

const LISTED_FILES = 30;

/** Shows a person what is in a folder, and lets its pages use it if they agree. */
export async function reviewAndTrustFolder(
  workspaceKey: string,
  folder: string,
  access: FolderAccess & { readonly signal?: AbortSignal },
): Promise<"trusted" | "cancelled" | "failed"> {
  let snapshot: FolderSnapshot;
  try {
    snapshot = await fingerprintFolder({ ...access, folder });
  } catch (error) {
    const reason = messageOf(error);
    showToast({ message: `Could not read this folder to trust it: ${reason}` });
    return "failed";
  }
  const { fingerprint, files, totalBytes } = snapshot;
  const confirmed = await showConfirmDialog({
    heading: "Trust this folder?",
    message: `Run the HTML pages in “${folder}” with their own scripts, styles and images.`,
    bodyNode: describeFolder(folder, snapshot),
    confirmText: "Trust folder",
    cancelText: "Cancel",
    careful: true,
    width: 520,
  });
  if (!confirmed) return "cancelled";
  if (saveFolderTrust(workspaceKey, folder, { fingerprint, fileCount: files.size, totalBytes })) return "trusted";
  showToast({ message: "Could not save the trust choice on this device." });
  return "failed";
}

function describeFolder(folder: string, { files, totalBytes }: FolderSnapshot): HTMLElement {
  const paths = [...files.keys()].sort();
  const more = paths.length - LISTED_FILES;
  return buildElement(
    "div",
    { style: "display: grid; gap: var(--space-3)" },
    buildElement("p", {
      text: "These pages can run any scripts, and load pictures and Google Fonts from the web. They can't read your notes. But they can read the scripts, styles, pictures, fonts and media of this folder, and send them to the web.",
    }),
    buildElement("p", {
      text: `This holds for the ${countOf(files.size, "file")} (${formatSize(totalBytes)}) that are in this folder and its subfolders now. Once one is added, changed or removed, you are asked again. It counts on this device only.`,
    }),
    buildElement(
      "ul",
      {
        "aria-label": `Files in ${folder}`,
        tabindex: "0",
        style: "max-height: 12rem; overflow: auto; font-size: 0.85em",
      },
      paths
        .slice(0, LISTED_FILES)
        .map((path) => buildElement("li", { text: `${path} (${formatSize(files.get(path)!.byteLength)})` })),
      more > 0 && buildElement("li", { text: `…and ${more} more` }),
    ),
  );
}
