import type { ToolApprovalRequest } from "../../../ui/ai/assistant/contracts";
import { buildElement } from "../../../ui/kit/build-element";
import { createChangedLines } from "../../../ui/kit/changed-lines";
import { permissionText } from "../../../ui/plugins/settings/permission-texts";
import { liveCodeText } from "../../../ui/records/plugin-api/live-text";
import type { LiveCustomizationReview, LiveOperation } from "../live/review";
import type { LiveChangePlan } from "../live/service";
import { previewBody, previewRow, previewSection, type ToolPreview } from "./preview-parts";

const HEADINGS: Readonly<Record<LiveOperation, string>> = {
  ...{ create: "Make the tool", update: "Change the tool", restore: "Take back the tool" },
};

/** A small tool as it will be: running, with what it may do, and its code for those who read it. */
export function liveChangePreview({ preview, plan }: ToolApprovalRequest): ToolPreview {
  const { operation, name, permissions, authorityExpansion, exactNetworkOrigins, jobs } =
    preview as LiveCustomizationReview;
  const { current, content, preview: running } = plan as LiveChangePlan;
  const { description } = content.manifest;
  // Blocks of notes and viewers of files show only there.
  const hasView = running.element.childElementCount > 0;
  const isNew = (permission: string) => current !== null && authorityExpansion.permissions.includes(permission);
  return {
    heading: `${HEADINGS[operation as LiveOperation]} “${name}”?`,
    message: hasView
      ? "This is how it will look. Here it reads your notes and changes nothing. Once approved, it is on."
      : "It has no page of its own that could be shown here. Once approved, it is on.",
    bodyNode: previewBody(
      description !== undefined && buildElement("p", { text: description }),
      hasView && buildElement("div", { class: "ai-preview-tool" }, running.element),
      previewSection("It will be able to"),
      buildElement(
        "ul",
        null,
        permissions.map((permission) =>
          buildElement("li", { text: permissionText(permission) + (isNew(permission) ? " (new)" : "") }),
        ),
        permissions.length === 0 && buildElement("li", { text: "Show its own content only" }),
      ),
      exactNetworkOrigins.length > 0 && previewRow("It wants to connect to", exactNetworkOrigins.join(", ")),
      jobs.length > 0 && previewRow("It runs by itself", jobs.join(", ")),
      buildElement("details", null, [
        buildElement("summary", { text: current ? "What changes in its code" : "Its code" }),
        createChangedLines(current ? liveCodeText(current) : "", liveCodeText(content)),
      ]),
    ),
  };
}
