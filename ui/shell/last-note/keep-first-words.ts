import { FIRST_WORDS_TEXT } from "../../../shared/bridge/device-texts";
import type { FirstWords } from "../../kit/startup/first-words";
import { deviceTexts } from "../../platform/device-texts";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isWithheld } from "../../vault/index/withheld";
import { readDeviceKey } from "../../vault/startup/device-keys";
import type { LastNote, LastNotePorts } from "./last-note";
import { readableSource } from "./last-note-picture";
import { buildNotePage } from "./note-page";
import { PageParts } from "./page-parts";

/**
 * Keeps how the next start shows a note, so that its first frame has the words already. Only what its file says by now
 * counts: the start reads it again soon after.
 */
export async function keepFirstWords(
  note: LastNote,
  bytes: Uint8Array,
  data: Pick<VaultDataLayer, "getFile">,
  { vaultKey }: Pick<LastNotePorts, "vaultKey">,
): Promise<void> {
  const meta = data.getFile(note.noteId);
  const source = readableSource(note, bytes);
  if (!meta || isWithheld(meta) || source === null) return;
  const { root, main, editor } = buildNotePage(note, source);
  root.style.zIndex = "-1";
  document.body.append(root);
  let words: FirstWords;
  try {
    // Asking for a place has the editor draw what lies in sight.
    editor.getView().coordsAtPos(0);
    const { left, top, width, height } = root.getBoundingClientRect();
    const { styles, parts } = new PageParts(root, main.scrollHeight);
    words = {
      vault: vaultKey(),
      theme: readDeviceKey(localStorage, "theme"),
      room: [innerWidth, innerHeight],
      page: [left, top, width, height],
      paper: getComputedStyle(root).backgroundColor,
      styles,
      parts,
    };
  } finally {
    editor.destroy();
    root.remove();
  }
  await deviceTexts.write(FIRST_WORDS_TEXT, JSON.stringify(words));
}
