/*
 * Shows the state of sync as a small button with a dot, a label, a badge for conflicts and a
 * spoken text. On mounting it draws the last known status, and from then on whatever
 * "quimbel:sync-state" brings. Each event is drawn from scratch by `draw`, which picks a row of
 * ROWS by the status word and adds counts, progress and hints; nothing is merged with the event
 * before. A click only sends "quimbel:navigate", so the chip needs no reference to the rest of the
 * shell.
 */
import { countOf } from "../../shared/count-of";
import { buildElement } from "../kit/build-element";
import { lastSyncStatus } from "../records/sync/sync-status";
import { describeSyncStartProgress } from "../sync/start-progress";
import { type SyncStateSummary, type SyncStatusWord, summarizeSyncState } from "../sync/sync-status";
import "./sync-chip.css";

interface ChipRow {
  readonly label: string;
  readonly dot: "off" | "good" | "busy" | "waiting" | "attention";
  readonly hint?: string;
  /** Whether something is under way, which may have come a part of its way. */
  readonly busy?: true;
}

/**
 * Typed by the status words, so a new word without a row here fails to compile. "conflict" and
 * "starting" are added to them for the chip.
 */
const ROWS: Readonly<Record<SyncStatusWord | "conflict" | "starting", ChipRow>> = {
  // Until it is known whether the folder syncs.
  starting: { label: "Sync", dot: "off" },
  off: { label: "Sync is off", dot: "off", hint: "your files are on this device alone" },
  "needs-passphrase": { label: "Passphrase needed", dot: "attention", hint: "sync waits for it on this device" },
  connecting: { label: "Connecting", dot: "busy", busy: true },
  syncing: { label: "Syncing", dot: "busy", busy: true },
  synced: { label: "Synced", dot: "good", hint: "everything is safe on your account, too" },
  attention: { label: "Synced in part", dot: "attention", hint: "some files need you to look at them" },
  reconnecting: { label: "Offline", dot: "waiting", hint: "what you write stays here until the server answers" },
  "storage-unavailable": { label: "Folder out of reach", dot: "waiting", hint: "sync goes on once it is back" },
  locked: { label: "Read-only", dot: "waiting", hint: "another window edits this vault" },
  disconnected: { label: "Sync has stopped", dot: "attention", hint: "open the settings to see why" },
  conflict: { label: "Sync conflict", dot: "attention" },
};

/** What the chip shows of the detail of "quimbel:sync-state". */
type ChipState = Partial<Omit<SyncStateSummary, "status">> & { readonly status: string };

export interface SyncStatusChip {
  readonly id: number;
  readonly element: HTMLButtonElement;
  destroy(): void;
}

let lastId = 0;

/** Shows in the frame of the window whether all is safe elsewhere. It only listens, and leads to the settings. */
export function mountSyncStatusChip(host: HTMLElement): SyncStatusChip {
  const id = ++lastId;
  // Aborting it in `destroy` removes the window listener, which would otherwise keep the detached
  // element alive and go on drawing it.
  const listeners = new AbortController();
  const element = buildElement("button", {
    type: "button",
    class: "kit-icon-button sidebar-icon sync-chip",
    "data-sync-chip-id": id,
    onClick: () => {
      const detail = { pageId: "settings", params: { section: "sync" } };
      window.dispatchEvent(new CustomEvent("quimbel:navigate", { detail }));
    },
  });
  const hear = (event: Event) => {
    const { detail } = event as CustomEvent<ChipState | null>;
    // A missing detail, or one whose status isn't text, leaves the chip as it was drawn last.
    if (typeof detail?.status === "string") draw(element, detail);
  };
  window.addEventListener("quimbel:sync-state", hear, { signal: listeners.signal });
  const last = lastSyncStatus();
  // Events sent before the mounting are lost to the listener, so the first drawing asks for the
  // last status. With none known, the chip says "Sync" without claiming that it is on or off.
  draw(element, last ? summarizeSyncState(last) : { status: "starting" });
  host.append(element);
  return {
    id,
    element,
    destroy() {
      listeners.abort();
      element.remove();
    },
  };
}

function draw(element: HTMLButtonElement, state: ChipState): void {
  const { status, conflictCount, progress, isReading, startup } = state;
  // The word comes from an event and may be unknown. It then reads as "off"; the check for own
  // keys also keeps inherited names from passing as rows.
  const row = Object.hasOwn(ROWS, status) ? ROWS[status as SyncStatusWord] : ROWS.off;
  // A missing count becomes NaN and then 0, so the comparisons below work on a number.
  const count = Number(conflictCount) || 0;
  const isConflict = status === "conflict";
  const label = isConflict && count > 0 ? `${row.label} · ${count}` : row.label;
  // Null means that no share can be told: the row isn't busy, there is no progress, or the total
  // is 0, which would divide by zero. Otherwise it is held between 0 and 1: 250 of 1000 gives
  // 0.25, and 1200 of 1000 gives 1.
  const fraction =
    row.busy && progress && progress.total > 0 ? Math.min(1, Math.max(0, progress.completed / progress.total)) : null;

  const dot = buildElement("span", { class: `sync-chip-dot sync-chip-dot-${row.dot}` });
  if (fraction !== null) dot.style.setProperty("--sync-progress", fraction.toFixed(3));
  // Left out for the status "conflict", whose label already bears the number. The badge shows at
  // most "99+", but its accessible name has the full count.
  const badge =
    count > 0 &&
    !isConflict &&
    buildElement("span", {
      class: "sidebar-badge is-attention sync-chip-conflict-badge",
      "aria-label": countOf(count, "sync conflict"),
      text: count > 99 ? "99+" : count,
    });
  element.replaceChildren(
    dot,
    buildElement("span", { class: "sidebar-icon-label sync-chip-label", text: label }),
    ...(badge ? [badge] : []),
  );

  element.dataset.status = status;
  element.dataset.conflictCount = String(count);
  // The attribute is removed for rows that aren't busy, so that nothing of an earlier activity
  // stays on the element, which is reused.
  if (row.busy) element.dataset.activity = fraction === null ? "indeterminate" : "determinate";
  else delete element.dataset.activity;

  // For "synced" with 150 conflicts this gives "Synced · 150 conflicts"; for "conflict" with 2 the
  // label "Sync conflict · 2" serves as it is.
  let told = count > 0 && !isConflict ? `${row.label} · ${countOf(count, "conflict")}` : label;
  // Of a file in conflict, this device's version is nowhere else yet.
  const { hint = isReading && "reading your files" } =
    count > 0 && status === "synced" ? ROWS.attention : inPart(row, state);
  // A row without a hint of its own, such as "syncing", falls back to the one about reading files,
  // and adds nothing when `isReading` isn't set. "Synced" with conflicts borrows the hint of
  // "attention", since its own would say that everything is safe.
  if (hint) told += ` — ${hint}`;
  if (fraction !== null) {
    const [completed, total] = [progress!.completed, progress!.total].map((value) => value.toLocaleString());
    // Cut off, not rounded: 999 of 1000 reads 99%, so 100% appears only when the whole is done.
    told += ` · ${Math.trunc(fraction * 100)}% (${completed} of ${total})`;
  }
  // The phase "connecting" is left out, as the label has said it already.
  if (status === "connecting" && startup && startup.phase !== "connecting")
    told += ` · ${describeSyncStartProgress(startup).label}`;
  element.dataset.tooltip = told;
  element.setAttribute("aria-label", told);
}

/**
 * Compares with the table's own object, so only the plain "synced" row is changed. The hint goes
 * into a copy, because ROWS is shared by all chips and later drawings.
 */
function inPart(row: ChipRow, { keepsFilesHere }: ChipState): ChipRow {
  return row === ROWS.synced && keepsFilesHere
    ? { ...row, hint: "your private files here are on this device alone" }
    : row;
}
