import { messageOf } from "../../shared/error-message";
import type { JournalDateNavigation } from "../../ui/editor/pane/contracts";
import { showToast } from "../../ui/kit/toast";
import { createJournalDateNavigation } from "../../ui/note-actions/journal/date-navigation";
import { ensureJournalEntry, listJournalEntries } from "../../ui/note-actions/journal/journal-entry";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

/** The days above an entry of the journal. A press opens another day's entry, and begins one that is missing. */
export function createJournalDays(
  data: VaultDataLayer,
  container: HTMLElement,
  date: string,
  openEntry: (noteId: string) => void,
): JournalDateNavigation {
  const navigation = createJournalDateNavigation({
    entries: listJournalEntries(data),
    selectedDate: date,
    onSelectDate: (key) =>
      void ensureJournalEntry(data, key).then(
        ({ id }) => openEntry(id),
        (error: unknown) => showToast({ message: `The day could not be opened: ${messageOf(error)}` }),
      ),
  });
  container.append(navigation.element);
  return { select: (key) => navigation.setSelectedDate(key), destroy: () => navigation.destroy() };
}
