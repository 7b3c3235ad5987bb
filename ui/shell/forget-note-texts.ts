import { FIRST_WORDS_TEXT } from "../../shared/bridge/device-texts";
import { forgetLeftWork } from "../note-session/left-work";
import { deviceTexts, windowTexts } from "../platform/device-texts";
import { withoutFoldedGroups } from "../records/search/folded-groups";
import { fileKeyOf } from "../vault/index/path-rules";
import { forgetLeftProperties } from "./last-note/left-properties";
import { forgetLeftWords } from "./last-note/page-end";
import { recentItems } from "./window-recents";
import { openVaultData } from "./workspace-vault";

/**
 * Takes what a note says out of all that this device keeps beside the vault, as it is locked or deleted for good. Rejects
 * when some of it is left.
 */
export async function forgetNoteTexts(noteId: string, path: string, properties: readonly string[]): Promise<void> {
  const [{ openConversations, withholdNotesEverywhere }, { forgetTranslations }] = await Promise.all([
    import("../ai/assistant/conversation-store"),
    import("../ai/translation/language-tools"),
  ]);
  // A file that had no id until then was read under its path.
  const ids = new Set([noteId, fileKeyOf(path)]);
  withholdNotesEverywhere(await openConversations(), (id) => ids.has(id));
  await forgetTranslations();
  await forgetLeftWords(ids);
  await forgetLeftProperties(ids);
  forgetFoldedGroups(new Set(properties));
  // The start has handed them over, unless it went wrong.
  await deviceTexts.write(FIRST_WORDS_TEXT, null);
  // A locked note keeps its title, by which people find it.
  if (!openVaultData()?.getFile(noteId)) {
    await forgetLeftWork(noteId);
    for (const { key, params } of recentItems.loadRecentItems()) {
      if (Object.values(params).some((value) => ids.has(String(value)))) recentItems.removeRecentItem(key);
    }
  }
  await deviceTexts.settled();
  if (deviceTexts.unwritten.size > 0) throw new Error("Some texts of this device could not be written.");
}

/** Lists that no note remembers keep with the window which of their groups are folded away. */
function forgetFoldedGroups(properties: ReadonlySet<string>): void {
  for (const name of Array.from({ length: windowTexts.length }, (_, at) => windowTexts.key(at)!)) {
    const text = windowTexts.getItem(name)!;
    if (!text.includes("collapsedByGroup")) continue;
    try {
      const state: unknown = JSON.parse(text);
      const next = withoutFoldedGroups(state, properties);
      if (next !== state) windowTexts.setItem(name, JSON.stringify(next));
    } catch {
      // Nobody can read a damaged one.
      windowTexts.removeItem(name);
    }
  }
}
