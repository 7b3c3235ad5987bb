import { fileNameOf } from "../../shared/fs/paths";
import { linkInnerForNote } from "../editor/kit/block-links/link-text";
import { getNoteTypeRegistry } from "../note/types/shared-registry";
import type { NewFileDialogOptions } from "../records/workspace/page-context";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import type { NoteMeta } from "../vault/index/records";
import { isWithheld } from "../vault/index/withheld";
import { encodeForWikilink } from "../vault/references/repair-plan";
import { type DeviceStore, LINKED_TYPE_KEY_PREFIX, readDeviceKey, writeDeviceKey } from "../vault/startup/device-keys";
import { activeVaultKey } from "../vault/startup/page-vault";

/** What a new note is made from: a file of the vault that is no note. */
export interface LinkedNoteSource {
  readonly path: string;
  readonly title?: string;
}

/** What the new-note dialog is to offer for a note that begins with a link to a file. It is as private as that. */
export function linkedNoteDialogOptions(
  vault: Pick<VaultDataLayer, "isSecretFile"> | null,
  { path, title: given = "" }: LinkedNoteSource,
  { defaultType = "note" }: { readonly defaultType?: string } = {},
): NewFileDialogOptions {
  const title = given.trim() || fileNameOf(path).replace(/(?<=.)\.[^.]*$/, "") || "Untitled";
  // Brackets and bars would end the link.
  const alias = title
    .replace(/[[\]|\r\n]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return {
    defaultType,
    // Whoever can't tell yet publishes nothing.
    isPrivate: vault?.isSecretFile(path).catch(() => true),
    linkedFile: path,
    ...beginningWith(`${encodeForWikilink(path)}${alias && `|${alias}`}`, title),
  };
}

/** The same for a link to another note. Whoever makes several of one type is asked for it once. */
export function noteLinkedToNote(
  vault: VaultDataLayer,
  note: NoteMeta,
  { store = localStorage }: { readonly store?: DeviceStore } = {},
): NewFileDialogOptions {
  const key = LINKED_TYPE_KEY_PREFIX + activeVaultKey();
  const remembered = readDeviceKey(store, key) ?? "";
  const isOffered = getNoteTypeRegistry().isCreatable(remembered) && !UNLINKED_TYPES.includes(remembered);
  return {
    defaultType: isOffered ? remembered : "note",
    onTypeChosen: (type) => writeDeviceKey(store, key, type),
    // Its link, and its title, tell what the other one is called.
    isPrivate: isWithheld(note),
    ...beginningWith(linkInnerForNote(note, vault), note.title || "Untitled"),
  };
}

/** They have no text that could hold the link. */
const UNLINKED_TYPES: readonly string[] = ["canvas", "drawing"];

/** `inner` is what stands in the brackets of the link. */
function beginningWith(inner: string, title: string): NewFileDialogOptions {
  return {
    excludeTypes: UNLINKED_TYPES,
    firstLine: `[[${inner}]]`,
    defaultTitleForType: (type: string) => (type === "task" ? `Review ${title}` : ""),
  };
}
