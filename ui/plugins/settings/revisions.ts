import type { DisposablePreview } from "../../ai/assistant/plugin-development";
import { buildElement } from "../../kit/build-element";
import { type ButtonOptions, createButton } from "../../kit/controls";
import { createSettingsRow, createSettingsSection } from "../../kit/settings/controls";
import type { LivePluginBundle } from "../../records/plugin-api/live-bundle";
import type { LivePluginContent } from "../../records/plugin-api/live-content";
import type { KeptLiveRevision, LiveRevisionSummary } from "../../records/plugin-api/live-records";

/** What a live plug-in was before it changed, and what another device made of it. */
export interface LiveRevisions {
  /** The newest first, with the one that is there. */
  list(pluginId: string): Promise<readonly KeptLiveRevision[]>;
  read(pluginId: string, revision: string): Promise<LivePluginContent | null>;
  /** Runs a version beside the one that is there. It reads the vault and changes nothing. */
  tryOut(content: LivePluginContent): Promise<DisposablePreview>;
  /** Makes the plug-in what it was, and runs it so. Fails when it is another by now than the person has seen. */
  takeBack(pluginId: string, expectedRevision: string, revision: string): Promise<void>;
  /** Names the choice between the version that is here and that of another device; null when there is none. */
  findChoice(pluginId: string): string | null;
  /** Hears when there may be another choice than before. */
  onChoiceChange(listener: () => void): () => void;
  readOther(pluginId: string): Promise<LivePluginBundle | null>;
  /** Ends a choice, and runs what was chosen. */
  choose(pluginId: string, choice: string, chosen: "here" | LivePluginBundle): Promise<void>;
}

/** What can be done with a version that isn't the one that is there. */
export interface VersionActions {
  compare(read: () => Promise<LivePluginContent | null>): void;
  tryOut(read: () => Promise<LivePluginContent | null>): void;
  restore(summary: LiveRevisionSummary): void;
  keep(choice: string, kept: "here" | "other"): void;
}

export interface RevisionsPorts {
  readonly pluginId: string;
  /** The one that is there. */
  readonly revision: string;
  readonly revisions: LiveRevisions;
  readonly actions: VersionActions;
  readonly signal: AbortSignal;
}

const AUTHORS = { user: "you", assistant: "the assistant", system: "Quimbel" } as const;

export function formatVersionTime(time: string): string {
  return new Date(time).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
}

/** The earlier versions of a live plug-in, each with what can be done with it. */
export function createRevisions({ pluginId, revision, revisions, actions, signal }: RevisionsPorts): HTMLElement {
  const element = buildElement("div");
  const show = (...content: readonly HTMLElement[]) => {
    if (!signal.aborted) element.replaceChildren(createSettingsSection("Earlier versions", ...content));
  };
  const say = (text: string) => show(buildElement("p", { class: "settings-hint", text }));
  say("Loading versions…");
  revisions.list(pluginId).then(
    (all) => {
      const earlier = all.filter((each) => each.revision !== revision);
      if (earlier.length > 0) show(...earlier.map(createRow));
      else say("No earlier versions are stored on this device.");
    },
    () => say("Version history is unavailable right now."),
  );
  return element;

  function createRow(summary: KeptLiveRevision): HTMLElement {
    const { authoredAt, authorKind, ranLast } = summary;
    const read = () => revisions.read(pluginId, summary.revision);
    return createSettingsRow(
      formatVersionTime(authoredAt),
      `Written by ${AUTHORS[authorKind]}${ranLast ? " · Last working" : ""}`,
      createButtons(
        { label: "Compare", onClick: () => actions.compare(read) },
        { label: "Try it", onClick: () => actions.tryOut(read) },
        { label: "Restore", onClick: () => actions.restore(summary) },
      ),
    );
  }
}

/** Both versions of a live plug-in that two devices changed, of which the person keeps one. */
export function createVersionChoice(
  choice: string,
  { pluginId, revision, revisions, actions }: Omit<RevisionsPorts, "signal">,
): HTMLElement {
  const here = () => revisions.read(pluginId, revision);
  const other = () => revisions.readOther(pluginId);
  const rowHere = createSettingsRow(
    "Version on this device",
    "Current",
    createButtons(
      { label: "Try it", onClick: () => actions.tryOut(here) },
      { label: "Keep this version", onClick: () => actions.keep(choice, "here") },
    ),
  );
  const rowOther = createSettingsRow(
    "Version from another device",
    "Doesn’t run here",
    createButtons(
      { label: "Compare", onClick: () => actions.compare(other) },
      { label: "Try it", onClick: () => actions.tryOut(other) },
      { label: "Keep this version", onClick: () => actions.keep(choice, "other") },
    ),
  );
  const known = revisions.list(pluginId).then((all) => all.find((each) => each.revision === revision));
  void tellTime(rowHere, known);
  void tellTime(
    rowOther,
    other().then((bundle) => bundle?.provenance),
  );
  return createSettingsSection("Two versions, choose one", rowHere, rowOther);
}

/** Adds when a version was written. Without that, the choice can be made all the same. */
async function tellTime(row: HTMLElement, version: Promise<{ readonly authoredAt: string } | undefined>) {
  const { authoredAt } = (await version.catch(() => undefined)) ?? {};
  if (authoredAt) row.querySelector(".settings-label-desc")!.append(` · written ${formatVersionTime(authoredAt)}`);
}

function createButtons(...buttons: readonly ButtonOptions[]): HTMLElement {
  return buildElement(
    "div",
    { class: "plugin-notice-actions" },
    buttons.map((button) => createButton({ ...button, small: true, attributes: { "data-operation": button.label } })),
  );
}
