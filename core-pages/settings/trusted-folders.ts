/*
 * Builds the settings section that lists a workspace's trusted folders, with a button beside each
 * that withdraws the trust. No copy of the list is kept: a drawing reads the stored trust anew,
 * and a press on a button changes the store and then draws the section's body again.
 */
import { forgetFolderTrust, listTrustedFolders } from "../../ui/editor/surfaces/folder-trust";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { createSettingsRow, createSettingsSection } from "../../ui/kit/settings/controls";

/** The folders whose web pages may run scripts. Trust is given where such a page is shown, and taken back here. */
export function createTrustedFoldersSection(workspaceKey: string): HTMLElement {
  const section = createSettingsSection("Trusted folders");
  // Later drawings refill only this last child, so the section element handed to the caller stays
  // the same one.
  const body = section.lastElementChild!;
  show();
  return section;

  function show(): void {
    const folders = listTrustedFolders(workspaceKey);
    const note = buildElement("span", {
      class: "settings-hint",
      text: folders.length === 0 ? "None" : `${folders.length}`,
    });
    body.replaceChildren(
      createSettingsRow(
        "Folders with trusted web pages",
        "Web pages in these folders may run their scripts and use the files beside them. You are asked when you open one; the choice stays on this device.",
        note,
        { id: "trusted-folders", keywords: "html script trust security permission embed revoke" },
      ),
      ...(folders.length === 0
        ? []
        : [buildElement("ul", { class: "settings-list settings-more" }, folders.map(item))]),
    );
  }

  function item(folder: string): HTMLElement {
    const remove = createButton({
      label: "Stop trusting",
      kind: "quiet",
      small: true,
      onClick: () => {
        // The trust has to go first, because show() reads the stored list again; the other way
        // round, the folder would still stand there.
        forgetFolderTrust(workspaceKey, folder);
        show();
      },
      attributes: { "aria-label": `Stop trusting ${folder}` },
    });
    return buildElement(
      "li",
      { class: "settings-list-item" },
      buildElement("span", { class: "settings-list-name", text: folder }),
      remove,
    );
  }
}
