import { messageOf } from "../../shared/error-message";
import { type MenuEntry, openMenu } from "../kit/menu";
import { showToast } from "../kit/toast";
import type { HistoryOperations, HistoryVersion } from "../vault/data-layer/operations/history";
import { type RestoringData, restoreAgreedVersion } from "./agree-to-restore";
import { formatHistoryTime, versionSourceLabel } from "./history-text";

/** So many of the last ones are offered, whenever they were kept. */
const LATEST_VERSIONS = 20;
const HOUR_MS = 3_600_000;

/** What a note shows that has no text: its versions stand among those of the note. */
export interface VersionedBoard {
  readonly noteId: string;
  readonly kind: "canvas" | "drawing";
  readonly data: Pick<HistoryOperations, "getVersions"> & RestoringData;
  /** Writes what isn't saved yet, so that it becomes a version too. */
  flush(): Promise<unknown>;
}

/** Offers the earlier states of a canvas or a drawing. The one that is replaced becomes an earlier one itself. */
export async function openBoardVersions(board: VersionedBoard, anchor: Element): Promise<void> {
  const { noteId, kind, data } = board;
  let versions: readonly HistoryVersion[];
  // What can't be saved says so itself. Where its file is damaged, an earlier state is the way out.
  await board.flush().catch(() => {});
  try {
    versions = (await data.getVersions(noteId, "also-shared")).filter(({ source }) => isOfBoard(source, kind));
  } catch (error) {
    showToast({ message: `The history can't be shown: ${messageOf(error)}` });
    return;
  }
  if (versions.length === 0) {
    showToast({ message: `There is no earlier version of this ${kind} yet.` });
    return;
  }
  const entries = offered(versions).map((version): MenuEntry => {
    const why = versionSourceLabel(version.source.slice(`${kind}-`.length));
    const time = formatHistoryTime(version.timestamp);
    return {
      // A long one is cut, and whole in the hint.
      ...(why === "Canvas" || why === "Edited" ? { label: time } : { label: `${time} — ${why}`, hint: why }),
      onSelect: () => void restore(board, version),
    };
  });
  openMenu({ anchor, label: "History", entries: [{ heading: `Bring back the ${nameOf(kind)} of` }, ...entries] });
}

/**
 * A menu can't be looked through with all of them: an afternoon leaves dozens. Of those before the latest, one stands for
 * each hour of a day, and one for each day before, so that what was wiped out last week is within reach.
 */
function offered(versions: readonly HistoryVersion[]): readonly HistoryVersion[] {
  const times = versions.map(({ timestamp }) => Date.parse(timestamp));
  const spans = new Set<string>();
  return versions.filter((_, index) => {
    const time = times[index]!;
    const length = times[0]! - time < 24 * HOUR_MS ? HOUR_MS : 24 * HOUR_MS;
    const span = `${length}:${Math.floor(time / length)}`;
    const isFirst = !spans.has(span);
    spans.add(span);
    return isFirst || index < LATEST_VERSIONS;
  });
}

/** The note of a new drawing has versions of its own, whose names begin alike. */
const OF_THE_NOTE = ["drawing-create", "drawing-ingest"];

function isOfBoard(source: string, kind: VersionedBoard["kind"]): boolean {
  return source.startsWith(`${kind}-`) && !OF_THE_NOTE.includes(source);
}

const nameOf = (kind: VersionedBoard["kind"]) => (kind === "canvas" ? "board" : kind);

async function restore({ noteId, kind, data }: VersionedBoard, version: HistoryVersion): Promise<void> {
  try {
    if (!(await restoreAgreedVersion(data, noteId, version.filename))) return;
    showToast({ message: `The ${nameOf(kind)} of ${formatHistoryTime(version.timestamp)} is back.` });
  } catch (error) {
    showToast({ message: `That version can't be brought back: ${messageOf(error)}` });
  }
}
