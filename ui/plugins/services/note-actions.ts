/*
 * Finds the plug-in actions that fit a note and runs one on request. Both paths ask the same
 * questions: whether the action names the surface, whether its permissions are approved, and
 * whether the note, read through the scoped vault, meets the action's query. Listing answers with
 * frozen descriptions and leaves out what doesn't fit, while invoking checks afresh and throws a
 * coded refusal. Nothing is carried over from a listing to a later run.
 */
import { deepFreeze } from "../../note/properties/plain-data";
import type { NoteActionSurface } from "../../records/plugin-api/constants";
import type { NoteActionTarget } from "../../records/plugin-api/native-api";
import type { NoteActionQuery } from "../../records/plugin-api/note-actions";
import { PluginHostError, type ReportPluginError } from "../contracts/errors";
import type { ContributionLookup, NoteActionRecord } from "../contracts/registry";
import { notePropertiesDto } from "./note-records";
import { ScopedVault } from "./scoped-vault";

type ActionNote = NoteActionTarget["note"];

export interface ApplicableNoteAction {
  readonly id: string;
  readonly title: string;
  readonly icon?: string;
  readonly pluginId: string;
}

export interface NoteActionInvocation {
  readonly surface?: string;
  readonly userGesture?: boolean;
  readonly signal?: AbortSignal;
}

export interface NoteActionPorts {
  readonly registries: Pick<ContributionLookup, "get" | "list">;
  readonly reportError: ReportPluginError;
}

/** What plug-ins do with single notes. An action runs only when somebody asked for it, and on a note that fits it. */
export class NoteActionRegistry {
  constructor(private readonly ports: NoteActionPorts) {}

  listApplicable(
    noteId: string,
    { surface = "editor" }: { readonly surface?: string },
  ): readonly ApplicableNoteAction[] {
    const actions = this.ports.registries
      .list("noteActions")
      .filter((action) => isFor(action, surface) && isAllowed(action));
    // The note is read once for all actions, and not at all when none is left to match.
    const note = actions.length > 0 ? readNote(noteId) : null;
    const fitting = note ? actions.filter((action) => matches(note, action)) : [];
    return Object.freeze(
      fitting.map(({ globalId: id, title, icon, pluginId }) =>
        Object.freeze({ id, title, ...(icon !== undefined && { icon }), pluginId }),
      ),
    );
  }

  async invoke(actionId: string, noteId: string, invocation: NoteActionInvocation): Promise<void> {
    const { surface = "editor", userGesture, signal } = invocation;
    // The checks run in a fixed order and the first failure decides the code, so a missing gesture
    // is reported before anything is learned about the action or note.
    if (userGesture !== true) {
      throw refusal("user-gesture-required", "A note action requires a current user gesture.");
    }
    if (!ScopedVault.current()) {
      throw refusal("workspace-unavailable", "Note actions are available only in a personal workspace.");
    }
    // Looked up again by id, since the action or its approval may have gone since the menu was
    // listed.
    const action = this.ports.registries.get("noteActions", actionId);
    if (!action || !isAllowed(action)) {
      throw refusal("not-found", "The note action is no longer available.");
    }
    if (!isFor(action, surface)) {
      throw refusal("surface-denied", "The note action is not declared for this menu surface.");
    }
    const note = readNote(noteId);
    if (!note || !matches(note, action)) {
      throw refusal("not-applicable", "The note is unavailable or no longer matches this action.");
    }
    // Either the end of the plug-in's scope or the caller's own signal stops the action. Without a
    // caller's signal, the scope's remains.
    const stop = AbortSignal.any([action.scopeSignal, signal].filter((each) => each !== undefined));
    const assertWanted = () => {
      if (stop.aborted) throw refusal("cancelled", "The note action was cancelled.");
    };
    // Outside the try block, so an action cancelled before it starts is refused without an error
    // report.
    assertWanted();
    try {
      const target = { note, surface: surface as NoteActionSurface, userGesture: true } as const;
      // Frozen through and through, so the action can't alter the note it is handed.
      await action.run(deepFreeze<NoteActionTarget>(target), Object.freeze({ signal: stop }));
      // An action may ignore its signal and still resolve. This second check turns that into a
      // cancellation, which is reported like any other failure.
      assertWanted();
    } catch (error) {
      this.ports.reportError(error, { pluginId: action.pluginId, phase: "note-action" });
      throw error;
    }
  }
}

/** Null for a note that plug-ins may not know of. */
function readNote(noteId: string): ActionNote | null {
  const meta = ScopedVault.current()?.readableNote(noteId);
  if (!meta) return null;
  const { id, title, path, values: properties, updatedAt } = notePropertiesDto(meta);
  // Values that aren't strings are dropped, as matching compares tags as text.
  const tags = (meta.tags ?? []).filter((tag) => typeof tag === "string");
  // A type that isn't built in stands among the custom properties.
  return { id, title, path, type: String(properties["type"] ?? meta.type), tags, properties, updatedAt };
}

function isFor({ surfaces }: NoteActionRecord, surface: string): boolean {
  return surfaces.includes(surface as NoteActionSurface);
}

function isAllowed({ permissions, approvedPermissions }: NoteActionRecord): boolean {
  // An action that asks for no permissions passes.
  return permissions.every((permission) => approvedPermissions.includes(permission));
}

function matches({ type, tags, properties }: ActionNote, { appliesTo }: { readonly appliesTo: NoteActionQuery }) {
  // A part left out of the query sets no condition. With allTags of read and old, a note tagged
  // read and new fails; with the same two as anyTags it passes.
  const { noteTypes = [], allTags = [], anyTags = [], requiredProperties = [] } = appliesTo;
  return (
    (noteTypes.length === 0 || noteTypes.includes(type)) &&
    allTags.every((tag) => tags.includes(tag)) &&
    (anyTags.length === 0 || anyTags.some((tag) => tags.includes(tag))) &&
    requiredProperties.every((key) => Object.hasOwn(properties, key))
  );
}

function refusal(problem: string, message: string): PluginHostError {
  return new PluginHostError(`note-action.${problem}`, message);
}
