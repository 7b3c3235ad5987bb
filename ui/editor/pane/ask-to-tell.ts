import { showConfirmDialog } from "../../kit/dialogs";
import type { LinkAnswer, NewPlace } from "../../vault/data-layer/operations/moves";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** What links in notes that others see are about, in words that follow "links". */
export interface TellingLinks {
  /** Where they lead, as in "to this file, which isn’t shared". */
  readonly to: string;
  /** What people would see in them, as in "its new name". */
  readonly news: string;
}

/**
 * Asks before links that others see tell them new names of what they don't have, as files get another name or place. Gives whether
 * these links follow, or null if all is to stay as it is. Nobody is asked about any other change.
 */
export async function askToTell(
  data: Pick<VaultDataLayer, "findNotesTelling">,
  items: readonly string[],
  place: NewPlace,
  links: TellingLinks,
): Promise<LinkAnswer | null> {
  // Without an answer, such links stay as they are, and the owner hears of them.
  const notes = await data.findNotesTelling(items, place).catch((error: unknown) => {
    console.warn("Nobody knows what links would tell others", error);
    return [];
  });
  return notes.length === 0 ? {} : askAboutNotes(notes.length, links);
}

export async function askAboutNotes(count: number, { to, news }: TellingLinks): Promise<LinkAnswer | null> {
  const [who, them] = count === 1 ? ["1 shared note links", "it"] : [`${count} shared notes link`, "them"];
  const answer = await showConfirmDialog({
    heading: "Update shared notes?",
    message: `${who} ${to}. If you update ${them}, people with access will see ${news}.`,
    confirmText: "Update shared notes",
    cancelText: "Cancel",
    extraChoices: [{ text: "Leave shared notes unchanged", value: "leave" as const }],
    safeChoice: "leave",
    careful: true,
  });
  return answer === false ? null : { tellsOthers: answer === true };
}

/** The words for a note that gets another title. */
export function linksToRetitled(isPrivate: boolean, title: string): TellingLinks {
  return {
    to: `to this ${isPrivate ? "private note" : "note, which isn’t shared"}`,
    news: `the new title “${title}”`,
  };
}
