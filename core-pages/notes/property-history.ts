/*
 * Builds the views of what has changed in a note's properties: a paged list for one chosen
 * property, and a summary of one import run. `loadPropertyHistory` reads the ledger once to learn
 * which properties have changes, then fills the list through `load`, which the select and the
 * button for earlier changes call again. These calls share the chosen property, and an answer that
 * arrives after the choice has moved on is dropped. An entry that belongs to a run leads to it
 * through `openRun`.
 */
import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { compareNames } from "../../shared/name-order";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState, createSelect } from "../../ui/kit/controls";
import { ownValue } from "../../ui/note/properties/plain-data";
import { currentPropertyDefinitions } from "../../ui/note/properties/services";
import { propertyValueText } from "../../ui/note/properties/value-text";
import { formatHistoryTime } from "../../ui/note-actions/history-text";
import type { AuditRunSummary, PropertyHistoryItem } from "../../ui/records/audit/history";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

export interface PropertyHistoryOptions {
  readonly data: VaultDataLayer;
  readonly noteId: string;
  /** The one to begin with. */
  readonly property: string | undefined;
  openRun(runId: string, property: string): void;
}

/** What is kept of the changes of a note's properties, one property at a time. */
export async function loadPropertyHistory(options: PropertyHistoryOptions): Promise<readonly HTMLElement[]> {
  const { data, noteId, openRun } = options;
  const ledger = await data.readPropertyAudit(noteId);
  // A missing ledger counts as one without properties and ends in the empty state below.
  const properties = Object.keys(ledger?.record.properties ?? {}).sort(compareNames);
  if (properties.length === 0) {
    return [
      createEmptyState({
        icon: "history",
        title: "No property changes yet",
        text: "An import routine keeps them for the columns that you tell it to.",
      }),
    ];
  }
  // Falls back to the key when the property has no definition, or one with an empty label.
  const labelOf = (key: string) => ownValue(currentPropertyDefinitions(), key)?.label || key;
  // A property that was asked for but has no recorded changes gives way to the first by name. The
  // list can't be empty here, because that case has returned above.
  let property = properties.find((key) => key === options.property) ?? properties[0]!;
  const list = buildElement("ol", { class: "property-history-list" });
  const pages = buildElement("div", { class: "property-history-pagination" });
  // Offset 0 starts the list over; a higher one appends to what is already there.
  const load = async (offset: number) => {
    const wanted = property;
    // A failure becomes its message, so a string in `page` means an error and an object means a
    // page.
    const page = await data.getPropertyAuditHistory(noteId, { property, offset }).catch(messageOf);
    // If the choice goes from A to B while A is still loading, A's answer must not end up in B's
    // list.
    if (wanted !== property) return;
    // Cleared only once the answer is here, so the old entries stay visible during the wait.
    if (offset === 0) list.replaceChildren();
    if (typeof page === "string") {
      // Takes the place of the button. When a later page fails, the entries loaded before it stay.
      pages.replaceChildren(buildElement("p", { class: "history-empty", role: "alert", text: page }));
      return;
    }
    const { items, nextOffset } = page;
    // Each entry keeps the property that it was loaded for, whatever is chosen later.
    list.append(...items.map((item) => createEntry(item, (runId) => openRun(runId, wanted))));
    pages.replaceChildren(
      ...(nextOffset === null
        ? []
        : [createButton({ label: "Show earlier changes", onClick: () => load(nextOffset) })]),
    );
  };
  const select = createSelect({
    choices: properties.map((key) => [key, labelOf(key)]),
    value: property,
    label: "Property",
    onChoose: (chosen) => {
      // Has to be set before `load`, which reads it at once.
      property = chosen;
      void load(0);
    },
  });
  // The elements are handed over with their first page, or its error message, already in them.
  await load(0);
  return [buildElement("div", { class: "property-history-controls" }, select), list, pages];
}

function createEntry(item: PropertyHistoryItem, openRun: (runId: string) => void): HTMLElement {
  const line = (name: string, text: string) => buildElement("span", { class: name, text });
  // `name` is glued to the base class, so it brings its own leading space or is empty.
  const entry = (name: string, ...content: (HTMLElement | null)[]) =>
    buildElement("li", { class: `property-history-entry${name}` }, content);
  const time = line("history-ts", formatHistoryTime(item.timestamp));
  switch (item.kind) {
    case "baseline":
      return entry(
        " property-history-entry--baseline",
        time,
        line("property-history-value", propertyValueText(item.value)),
        line("history-source", "Before the first change that was kept"),
      );
    // Stands for changes that were pruned. It has no time of its own and names that of the last
    // one lost instead.
    case "gap":
      return entry(
        " property-history-gap",
        line(
          "history-source",
          `${countOf(item.prunedCount, "change")} up to ${formatHistoryTime(item.lastTimestamp)} no longer kept`,
        ),
      );
    case "event": {
      const { runId, routineLabel, sourceLabel, rowReference } = item;
      // "row:12" is shown as "row 12"; a reference without that prefix stays as it is.
      const row = rowReference?.replace(/^row:/, "row ");
      return entry(
        "",
        time,
        buildElement("span", { class: "property-history-value" }, [
          item.hasPreviousValue
            ? buildElement("del", {
                class: "property-history-value--previous",
                text: propertyValueText(item.previousValue),
              })
            : null,
          item.hasPreviousValue ? " → " : null,
          propertyValueText(item.value),
        ]),
        line("history-source", [routineLabel, sourceLabel, row].filter(Boolean).join(" · ")),
        runId ? createButton({ label: "Whole run", small: true, kind: "quiet", onClick: () => openRun(runId) }) : null,
      );
    }
  }
}

/** What one import has changed in the note. */
export function createRunDetails(run: AuditRunSummary | null): HTMLElement {
  if (!run) return buildElement("p", { class: "history-empty", text: "Run details are no longer available." });
  const { runLabel, firstTimestamp, lastTimestamp, changedEventCount, changedProperties, routineLabel, sourceLabel } =
    run;
  // Compared as formatted texts: a run whose start and end read the same shows one time and not a
  // range.
  const [first, last] = [formatHistoryTime(firstTimestamp), formatHistoryTime(lastTimestamp)];
  // Missing labels are left out together with their separator. With neither, the text is empty and
  // the paragraph is omitted.
  const origin = [routineLabel, sourceLabel].filter(Boolean).join(" · ");
  return buildElement("section", { class: "property-history-run" }, [
    buildElement("h3", { text: runLabel ?? "Import run" }),
    buildElement("p", { text: first === last ? first : `${first} – ${last}` }),
    buildElement("p", { text: countOf(changedEventCount, "retained property change") }),
    buildElement("p", { text: `Changed properties: ${changedProperties.join(", ")}` }),
    origin ? buildElement("p", { class: "history-source", text: origin }) : null,
  ]);
}
