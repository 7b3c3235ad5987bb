/*
 * Builds the DOM cards for local models in three situations: on the way to the device, installed,
 * or on offer. The card functions hand their content and buttons to `card` for the common frame,
 * and a click calls one of the `ModelActions` with the model that the card was built from.
 * Installed and offer cards are fixed once built. A download card also returns `update`, which
 * repaints its status text and progress bar in place while the download moves on.
 */
import type { CatalogueModel, InstalledModel } from "../../../../shared/ai/local/ports";
import { buildElement } from "../../../kit/build-element";
import { type ButtonOptions, createButton } from "../../../kit/controls";
import { formatSize } from "../../../kit/format-size";
import { downloadedShare, downloadStatus, FIT_LABELS } from "./model-texts";

/** What the buttons of a model do. */
export interface ModelActions {
  /**
   * Also runs for "Update" on an installed model and for "Try again" after a failure, so it has to
   * cope with more than a first download.
   */
  download(model: CatalogueModel): void;
  pause(model: CatalogueModel): void;
  resume(model: CatalogueModel): void;
  cancel(model: CatalogueModel): void;
  /**
   * Offered on a failed download, whereas `delete` belongs to an installed model.
   */
  remove(model: CatalogueModel): void;
  use(model: CatalogueModel): void;
  verify(model: CatalogueModel): void;
  delete(model: CatalogueModel): void;
}

/**
 * The buttons are chosen once, from the state at creation. When a download goes from downloading
 * to paused, the card has to be built anew: `update` would change the text but leave "Pause"
 * standing.
 */
export interface DownloadCard {
  readonly element: HTMLElement;
  /** Follows the download without touching the buttons, which somebody may be about to press. */
  update(model: CatalogueModel, retryInMs?: number): void;
}

/** A model on its way to the device, or one that didn't get there. */
export function createDownloadCard(model: CatalogueModel, actions: ModelActions, retryInMs?: number): DownloadCard {
  const { label, state } = model;
  const cancel = button("Cancel", `Cancel downloading ${label}`, () => actions.cancel(model));
  // Both lists may share the one `cancel` element because a single list at most is put into the
  // card; an element can't stand in two places of a document.
  const buttons = {
    downloading: [button("Pause", `Pause ${label}`, () => actions.pause(model)), cancel],
    paused: [button("Resume", `Resume ${label}`, () => actions.resume(model)), cancel],
    failed: [
      button("Try again", `Try downloading ${label} again`, () => actions.download(model)),
      button("Remove", `Remove ${label}`, () => actions.remove(model)),
    ],
  };
  const status = buildElement("span", { class: "settings-label-desc" });
  const progress = buildElement("div", {
    class: "kit-progress",
    role: "progressbar",
    "aria-label": label,
    "aria-valuemin": 0,
    "aria-valuemax": 100,
  });
  // States without a list of their own, such as queued and verifying, get "Cancel" alone. A failed
  // card leaves the bar out, and `update` then writes to an element that is not in the document.
  const element = card(
    model,
    [buildElement("span", { text: label }), status, state !== "failed" && progress],
    state === "downloading" || state === "paused" || state === "failed" ? buttons[state] : [cancel],
  );
  const update = (now: CatalogueModel, retry?: number) => {
    const share = downloadedShare(now);
    status.textContent = downloadStatus(now, retry);
    // The style takes the fraction and the ARIA value takes whole percents, to match the maximum
    // of 100: a share of 0.427 gives "0.427" here and "42" below.
    progress.style.setProperty("--progress", String(share));
    progress.setAttribute("aria-valuenow", String(Math.floor(share * 100)));
    // Of an installed file that is being checked, nothing arrives.
    progress.hidden = now.state === "verifying" && share === 0;
  };
  // The first painting goes through `update` too, so a new card and a followed one can't differ in
  // their texts.
  update(model, retryInMs);
  return { element, update };
}

/**
 * Null means that nothing is known: the card then shows a dash for the context and "Never" for the
 * last use.
 */
export interface InstalledFacts {
  readonly isInUse: boolean;
  readonly contextTokens: number | null;
  /** In milliseconds since 1970. */
  readonly lastUsed: number | null;
}

/**
 * The size shown is that of the installed record, not `sizeBytes` of the catalogue entry. A model
 * in use loses only the "Use this model" button; it can still be updated, verified and deleted.
 */
export function createInstalledCard(
  model: CatalogueModel,
  { sizeBytes }: InstalledModel,
  { isInUse, contextTokens, lastUsed }: InstalledFacts,
  actions: ModelActions,
): HTMLElement {
  const { label } = model;
  const hasUpdate = model.state === "update-available";
  const badge = (text: string) => buildElement("span", { class: "kit-chip", text });
  return card(
    model,
    [
      buildElement("span", { class: "local-model-title" }, [
        label,
        isInUse && badge("In use"),
        hasUpdate && badge("Update available"),
      ]),
      createFacts([
        ["Size on disk", formatSize(sizeBytes)],
        ["Context", contextTokens === null ? "—" : `${contextTokens.toLocaleString()} tokens`],
        ["Last used", lastUsed === null ? "Never" : new Date(lastUsed).toLocaleString()],
      ]),
    ],
    [
      hasUpdate && button("Update", `Update ${label}`, () => actions.download(model)),
      !isInUse && button("Use this model", `Use ${label}`, () => actions.use(model)),
      button("Verify", `Verify ${label}`, () => actions.verify(model)),
      button("Delete", `Delete ${label}`, () => actions.delete(model), { kind: "danger" }),
    ],
  );
}

/** A model that could be downloaded. `memoryNote` says why it runs badly, or not at all. */
export function createOfferCard(model: CatalogueModel, memoryNote: string | null, actions: ModelActions): HTMLElement {
  const { label, sizeBytes, fit } = model;
  const note = (text: string) => buildElement("span", { class: "settings-label-desc", text });
  // Only "no-fit" blocks the download, with a disabled button whose label gives the reason; a slow
  // model can still be fetched. `memoryNote` has no say in that and merely adds a line.
  return card(
    model,
    [
      buildElement("span", { text: label }),
      note(`${formatSize(sizeBytes)} · ${FIT_LABELS[fit]}`),
      memoryNote !== null && note(memoryNote),
    ],
    [
      fit === "no-fit"
        ? createButton({ label: "Not enough memory", small: true, disabled: true })
        : button("Download", `Download ${label}`, () => actions.download(model)),
    ],
  );
}

/**
 * Wraps each name and value in a `div`, which HTML allows inside a `dl`, so that a pair can be
 * laid out as one unit.
 */
export function createFacts(facts: readonly (readonly [name: string, value: string])[]): HTMLElement {
  return buildElement(
    "dl",
    { class: "local-model-facts settings-label-desc" },
    facts.map(([name, value]) =>
      buildElement("div", null, buildElement("dt", { text: name }), buildElement("dd", { text: value })),
    ),
  );
}

/**
 * `false` and `null` let callers write a condition inside the list, as in `isInUse && badge("In
 * use")`.
 */
type Part = HTMLElement | false | null;

function card({ id, label }: CatalogueModel, content: readonly Part[], buttons: readonly Part[]): HTMLElement {
  return buildElement(
    "div",
    { class: "local-model", role: "group", "aria-label": label, "data-model": id },
    buildElement("div", { class: "settings-label" }, content),
    buildElement("div", { class: "settings-control" }, buttons),
  );
}

/**
 * `label` is what is seen and `name` is what a screen reader says, since several cards may each
 * show a plain "Cancel". `options` is spread last and wins: passing `attributes` in it would
 * replace the `aria-label` too.
 */
function button(label: string, name: string, onClick: () => void, options: Partial<ButtonOptions> = {}) {
  return createButton({ label, small: true, onClick, attributes: { "aria-label": name }, ...options });
}
