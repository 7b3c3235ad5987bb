/*
 * Builds a collapsed block with a table of counters and a button that saves diagnostics as JSON.
 * Opening it fills the table and starts a timer that renews itself until the block is closed or
 * leaves the document. The download doesn't depend on the table: it gathers its own data when
 * pressed and reports in the status line.
 */
import { compareText } from "../../shared/json/values";
import { exportTextFile } from "../import/file-export";
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { getSyncPerformanceCounters } from "../sync/sync-measurements";
import { getSyncDiagnostics } from "./sync-diagnostics";

const REFRESH_MS = 1000;

/** What support asks for: how often things happened, and a file with that and the state of sync. No names, no words. */
export function syncDiagnostics(): HTMLElement {
  const rows = buildElement("tbody");
  const status = buildElement("p", { class: "settings-hint", role: "status" });
  const save = createButton({ label: "Download diagnostics", onClick: () => download(save, status) });
  const head = ["Counter", "Value"].map((text) => buildElement("th", { scope: "col", text }));
  const element = buildElement(
    "details",
    { class: "sync-diagnostics" },
    buildElement("summary", { text: "Diagnostics" }),
    save,
    status,
    buildElement("table", null, buildElement("thead", null, buildElement("tr", null, head)), rows),
  );
  let timer: ReturnType<typeof setTimeout> | undefined;
  const refresh = () => {
    // Closing and reopening within a second would otherwise leave the old timer running beside a
    // new one.
    clearTimeout(timer);
    // Also once another view has taken its place.
    if (!element.open || !element.isConnected) return;
    rows.replaceChildren(...rowsOf(getSyncPerformanceCounters()));
    timer = setTimeout(refresh, REFRESH_MS);
  };
  // The event comes on closing, too. That call clears the timer and stops at the check.
  element.addEventListener("toggle", refresh);
  return element;
}

function rowsOf(counters: Readonly<Record<string, number>>): HTMLElement[] {
  // Sorted by name, so rows keep their order from one refresh to the next.
  return Object.entries(counters)
    .sort(([a], [b]) => compareText(a, b))
    .map(([name, value]) =>
      buildElement("tr", null, buildElement("td", { text: name }), buildElement("td", { text: String(value) })),
    );
}

async function download(button: HTMLButtonElement, status: HTMLElement): Promise<void> {
  // Stays disabled until the export has ended, so a second click can't start another.
  button.disabled = true;
  status.textContent = "";
  try {
    // Colons and dots in the time become hyphens, as some file systems refuse colons:
    // 10:20:30.123Z turns into 10-20-30-123Z.
    const result = await exportTextFile({
      filename: `quimbel-sync-diagnostics-${new Date().toISOString().replace(/[:.]/g, "-")}.json`,
      mimeType: "application/json",
      text: JSON.stringify(await getSyncDiagnostics(), null, 2),
    });
    status.textContent = result === "cancelled" ? "Save cancelled." : "Diagnostics saved.";
  } catch {
    status.textContent = "Could not save diagnostics. Please retry.";
  }
  // Reached after failures as well, because the catch above swallows them.
  button.disabled = false;
}
