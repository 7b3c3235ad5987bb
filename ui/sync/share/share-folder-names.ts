import { suggestPortableName } from "../../../shared/fs/paths";

const FALLBACK = "Shared";
const MAX_NAME_LENGTH = 80;
const MAX_LABEL_LENGTH = 40;

/** The two folders, one in the other, in which a share lies on a device: who shares it, and what it is. */
export function shareFolderNamePair(person: string, share: string, number = 1): readonly [string, string] {
  const name = safeShareFolderName(share);
  // Windows keeps some names, such as "aux", for devices.
  return [
    suggestPortableName(safeShareFolderName(person)),
    suggestPortableName(number > 1 ? `${name} ${number}` : name),
  ];
}

/** How members of a share know the author of a change; null for an address that gives no name. */
export function shareFolderNameFromEmail(address: string): string | null {
  const [local = ""] = address.split("@");
  const label = safeShareFolderName(local).slice(0, MAX_LABEL_LENGTH).toWellFormed();
  return label === FALLBACK ? null : label;
}

/** A name that every system takes for one folder. */
function safeShareFolderName(text: string): string {
  const words = text.replace(/[\u0000-\u001f\u007f/\\:*?"<>|]/g, " ").split(/\s+/u);
  const name = words
    .filter((word) => !/^\.*$/.test(word))
    .join(" ")
    .slice(0, MAX_NAME_LENGTH)
    // Half an emoji at the end is no character.
    .replace(/[\ud800-\udbff]$/, "")
    .replace(/^[. ]+|[. ]+$/g, "");
  return name === "" ? FALLBACK : name;
}
