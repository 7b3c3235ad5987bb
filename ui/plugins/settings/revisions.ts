import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../shell/kit/build-element";
import { createChangedLines } from "../../shell/kit/changed-lines";
import { createButton } from "../../shell/kit/controls";
import { createSettingsRow, createSettingsSection } from "../../shell/settings/controls";
import type { LivePluginContent } from "../plugin-api/records/live-content";
import type { LiveRevisionSummary } from "../plugin-api/records/live-records";
import { liveCodeText } from "../plugin-api/records/live-text";
import { permissionText } from "./permission-texts";
import { createList } from "./trust-review";

/** What a live plug-in was before it changed. */
export interface LiveRevisions {
  /** The newest first, with the one that is there. */
  list(pluginId: string): Promise<readonly LiveRevisionSummary[]>;
  read(pluginId: string, revision: string): Promise<LivePluginContent | null>;
  /** Makes the plug-in what it was, and runs it so. Fails when it is another by now than the person has seen. */
  takeBack(pluginId: string, expectedRevision: string, revision: string): Promise<void>;
}

export interface RevisionsPorts {
  readonly pluginId: string;
  /** The one that is there. */
  readonly revision: string;
  readonly revisions: LiveRevisions;
  readonly signal: AbortSignal;
  takeBack(summary: LiveRevisionSummary): void;
}

const AUTHORS = { user: "you", assistant: "the assistant", system: "Quimbel" } as const;

/** The earlier versions of a live plug-in, each with the way back to it. */
export function createRevisions({ pluginId, revision, revisions, signal, takeBack }: RevisionsPorts): HTMLElement {
  const element = buildElement("div");
  const show = (...content: readonly HTMLElement[]) => {
    if (!signal.aborted) element.replaceChildren(...content);
  };
  revisions.list(pluginId).then(
    (all) => {
      const earlier = all.filter((each) => each.revision !== revision);
      if (earlier.length > 0) show(createSettingsSection("Earlier versions", ...earlier.map(createRow)));
    },
    (error: unknown) => show(buildElement("p", { class: "plugin-finding", text: messageOf(error) })),
  );
  return element;

  function createRow(summary: LiveRevisionSummary): HTMLElement {
    const { authoredAt, authorKind } = summary;
    const time = new Date(authoredAt).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
    const button = createButton({ label: "Look and take back", small: true, onClick: () => takeBack(summary) });
    return createSettingsRow(time, `Written by ${AUTHORS[authorKind]}`, button);
  }
}

/** What somebody sees before a plug-in becomes again what it was. */
export function createRevisionReview(current: LivePluginContent, earlier: LivePluginContent): HTMLElement {
  return buildElement(
    "div",
    { class: "plugin-review" },
    createList("It will be able to", earlier.manifest.permissions.map(permissionText), {
      empty: "Show its own content only",
    }),
    createChangedLines(liveCodeText(current), liveCodeText(earlier)),
  );
}
