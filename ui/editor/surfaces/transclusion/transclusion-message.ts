import type { TransclusionTarget } from "../../kit/images/image-markup";
import type { NoteProjectionDescriptor, ProjectionResolution } from "../../kit/projection/contracts";

/** Which part of its note an embed shows. The anchor of a heading stands for all below it. */
export function embeddedPartOf({ heading, blockId }: TransclusionTarget): NoteProjectionDescriptor {
  if (blockId) return { kind: "anchor", blockId: blockId.trim(), extent: heading ? "section" : "block" };
  return heading ? { kind: "heading", heading } : { kind: "whole" };
}

/** Why the part can't be shown. */
export function transclusionMessage(
  { heading = "", blockId }: TransclusionTarget,
  { status, reason, descriptor }: Pick<ProjectionResolution, "status" | "reason" | "descriptor">,
): string {
  const label = blockId ? `^${blockId}` : `#${heading}`;
  const isSection = descriptor.kind === "heading" || (descriptor.kind === "anchor" && descriptor.extent === "section");
  if (status === "ambiguous") return `Several ${isSection ? "headings" : "blocks"} have this name: ${label}`;
  if (reason === "anchor-not-heading" || reason === "malformed-heading") return `This is no heading any more: ${label}`;
  return `${isSection ? "Section" : "Block"} not found: ${label}`;
}
