/*
 * Takes a change to the heading tree from a captured note to a written one, and settles what is
 * selected afterwards. runHeadingCommand captures, plans, asks the person where the plan requires
 * it, writes the step and then either opens a label for typing or closes the undo group. The
 * planner is fed by evidenceOf, which turns references into headings of the current note. Waiting
 * for an answer lets the note change, so askFirst compares revisions before the plan may be
 * written.
 */
import { planMindmapCommand } from "../commands/plan-command";
import type { HeadingEvidence, HeadingReference, MindmapCommand, MindmapCommandPlan } from "../contracts/commands";
import type { MindmapCommandResult, MindmapConfirmRequest, MindmapNodeReference } from "../contracts/controller";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapCapture, MindmapControllerInternals } from "../contracts/internals";
import { beginCommand, commandResult, writeStep } from "./commands";

const LABELS: Readonly<Record<MindmapCommand["type"], string>> = {
  "create-child": "Create heading",
  "create-sibling": "Create heading",
  move: "Move heading",
  delete: "Delete heading",
};

/** What a command says of a heading, as the planner wants it. What is no heading any more is left to its refusal. */
export function evidenceOf(
  map: MindmapControllerInternals,
  reference: MindmapNodeReference,
): HeadingEvidence | typeof MINDMAP_ROOT_ID {
  // The centre is no heading of the note, so it goes to the planner as its own constant.
  const resolved = map.resolveHeading(reference);
  if (resolved) return resolved.kind === "root" ? MINDMAP_ROOT_ID : resolved.heading;
  // An object gives its id and a plain id stays as it is; a missing one becomes an empty string,
  // so the planner still gets something to look up.
  return String((typeof reference === "object" ? reference.id : reference) ?? "");
}

/** Changes the tree of headings. The command is made once the note is at rest, from the text that it is then written over. */
export async function runHeadingCommand(
  map: MindmapControllerInternals,
  commandFor: (capture: MindmapCapture) => MindmapCommand,
): Promise<MindmapCommandResult> {
  const begun = beginCommand(map);
  if (begun.refusal) return begun.refusal;
  const { capture } = begun;
  const command = commandFor(capture);
  const plan = planMindmapCommand(capture.source, command);
  if (!plan.changed) {
    // A plan for an older revision counts as cancelled; the planner's other refusals mean that
    // nothing was changed.
    return commandResult(plan.reason === "stale-revision" ? "cancelled" : "noop", { reason: plan.reason, plan });
  }
  if (plan.requiresConfirmation) {
    const refusal = await askFirst(map, { type: "mindmap-delete", plan, source: capture.source });
    if (refusal) return refusal;
  }
  // The note may have become read-only while the person was being asked, so this is looked up
  // again. The write below still starts from the first capture, which the plan was made from.
  const now = map.capture();
  if (!now?.writable) return commandResult("failed", { reason: "read-only" });
  const written = writeStep(map, LABELS[command.type], capture, plan.content, plan.mapping);
  if (written.refusal) {
    // A refusal with an error is also put into the state, so the map can show it; other refusals
    // are told by the result alone.
    if (written.refusal.error !== undefined) {
      map.setState({ error: written.refusal.error });
      map.publish();
    }
    return written.refusal;
  }
  const { groupId, committedAfterObserverFailure } = written;
  const details = { plan, commandId: groupId };
  // A deleted heading needs no unfolding. The mapping of a creation names what was created, that
  // of a move names the result.
  if (plan.mapping.kind !== "delete")
    openAbove(map, "created" in plan.mapping ? plan.mapping.created : plan.mapping.result);
  // The undo group stays open here, so that the title typed next belongs to the same step as the
  // new heading; finishLabelEdit closes it. After an observer failure no label is opened and the
  // group is closed below.
  if (plan.editTarget && !committedAfterObserverFailure) {
    const id = plan.editTarget.identity;
    // With both texts at hand, an unnamed heading can be taken back exactly: if the note still
    // equals after, before is written again.
    const creation = { before: capture.text, after: plan.content };
    map.setState({ selectedId: id, labelEdit: { id, groupId, created: true, creation } });
    map.publish();
    return commandResult("committed", { ...details, id });
  }
  map.closeGroup(groupId);
  const selectedId = selectionAfter(map, plan);
  map.setState({ selectedId });
  map.publish();
  return commandResult("committed", {
    ...details,
    id: selectedId,
    ...(committedAfterObserverFailure && { committedAfterObserverFailure }),
  });
}

/** Asks the person. The refusal, when they decline or the note has changed meanwhile. */
export async function askFirst(
  map: MindmapControllerInternals,
  request: MindmapConfirmRequest,
): Promise<MindmapCommandResult | null> {
  const { confirm } = map.options;
  const { plan } = request;
  if (!confirm) return commandResult("failed", { reason: "confirmation-unavailable", plan });
  map.setState({ pending: "confirm", error: null });
  map.publish();
  let isAccepted: boolean;
  try {
    // Nothing but a strict true is consent: undefined or a truthy object counts as declined.
    isAccepted = (await confirm(Object.freeze(request))) === true;
  } catch (error) {
    map.setState({ pending: null, error });
    map.publish();
    return commandResult("failed", { reason: "confirmation-failed", error, plan });
  }
  map.setState({ pending: null });
  map.publish();
  // A map released during the wait must not be written through, even if the answer was yes.
  if (!isAccepted || map.isDisposed()) return commandResult("cancelled", { reason: "cancelled", plan });
  // The plan holds whole new content for the text it was made from, so writing it over a newer
  // revision would lose what was typed meanwhile.
  const isCurrent = map.capture()?.revision === request.source.revision;
  return isCurrent ? null : commandResult("cancelled", { reason: "stale-revision", plan });
}

/** What was folded away would hide the heading that a command has made or moved. */
function openAbove(map: MindmapControllerInternals, { key }: HeadingReference): void {
  // This is the source after the write. Unfolding starts at the parent, so the heading itself
  // keeps its own fold.
  const { headings } = map.getIdentity().source;
  const parentIndex = headings.find((heading) => heading.key === key)?.parentIndex ?? null;
  if (parentIndex !== null) map.expandToHeading(headings[parentIndex]!);
}

/**
 * A focusTarget of null selects the centre. When it is undefined, a move selects the moved
 * heading, and without a target or a display id for it the present selection stays.
 */
function selectionAfter(map: MindmapControllerInternals, plan: Extract<MindmapCommandPlan, { changed: true }>) {
  if (plan.focusTarget === null) return MINDMAP_ROOT_ID;
  const target = plan.focusTarget ?? (plan.mapping.kind === "move" ? plan.mapping.result : null);
  return (target && map.getIdentity().displayIds.get(target.key)) ?? map.state.selectedId;
}
