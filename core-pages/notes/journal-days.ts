/*
 * Puts a date navigation and a list of the same day's other entries into a container, both drawn
 * from the one listing of journal entries. Vault changes that concern the journal redraw both, and
 * select moves both to another day. Pressing a day ends in the caller's openEntry callback.
 */
import { messageOf } from "../../shared/error-message";
import type { JournalDateNavigation } from "../../ui/editor/pane/contracts";
import { buildElement } from "../../ui/kit/build-element";
import { showToast } from "../../ui/kit/toast";
import { createJournalDateNavigation } from "../../ui/note-actions/journal/date-navigation";
import { ensureJournalEntry, listJournalEntries } from "../../ui/note-actions/journal/journal-entry";
import { otherEntries } from "../../ui/note-actions/journal/other-entries";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { fileChangesOf } from "../../ui/vault/index/file-changes";

/**
 * The days above an entry of the journal, and whether this one has other entries. A press opens another day's entry, and
 * begins one that is missing.
 */
export function createJournalDays(
  data: VaultDataLayer,
  container: HTMLElement,
  { noteId, date }: { readonly noteId: string; readonly date: string },
  openEntry: (noteId: string) => void,
): JournalDateNavigation {
  const others = buildElement("div", { class: "journal-other-entries" });
  let shown = date;
  const showOthers = () => {
    const entry = listJournalEntries(data).find((one) => one.date === shown);
    // The file may go by another id by now, so the current one is compared. With ids a, b and c
    // and b as the own one, the list shows a and c; if the own id isn't among them, as after
    // select has moved to another day, the list is empty.
    const own = data.getFile(noteId)?.id ?? noteId;
    const ids = entry ? [entry.id, ...(entry.others ?? [])] : [];
    others.replaceChildren(...otherEntries(ids.includes(own) ? ids.filter((id) => id !== own) : [], openEntry));
  };
  const navigation = createJournalDateNavigation({
    entries: listJournalEntries(data),
    selectedDate: date,
    onSelectDate: (key) =>
      void ensureJournalEntry(data, key).then(
        ({ id }) => openEntry(id),
        (error: unknown) => showToast({ message: `The day could not be opened: ${messageOf(error)}` }),
      ),
  });
  container.append(navigation.element, others);
  showOthers();
  const stopFollowing = data.onVaultChange((event) => {
    // A full reset redraws whatever its changes are. Otherwise one journal file among them is
    // enough, and a change without meta doesn't count.
    if (!event.fullReset && !fileChangesOf(event).some(({ meta }) => meta?.type === "journal")) return;
    navigation.setEntries(listJournalEntries(data));
    showOthers();
  });
  return {
    select(key) {
      navigation.setSelectedDate(key);
      shown = key;
      showOthers();
    },
    destroy() {
      stopFollowing();
      navigation.destroy();
    },
  };
}
