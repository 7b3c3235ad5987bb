import { CALENDAR_CHANGE_ORIGIN } from "../data-layer/operations/calendar-events";
import { IMPORT_CHANGE_ORIGIN } from "../data-layer/operations/imports";

/** For what a person does outside of any text, such as in the panel of properties. */
export const BY_HAND = { source: "manual", origin: "manual" } as const;

/** Whose change it is: "device" is another device of the person's, "program" any other program. */
export interface ChangedBy {
  readonly kind: "person" | "assistant" | "import" | "plugin" | "device" | "program";
  /** A plug-in's id with what it did, as in "clock/tick"; the assistant's action; or where the person was. */
  readonly id: string | null;
}

/** The one reading of an event's `origin`. The text itself is what plug-ins get to see. */
export function changedBy(origin: string | undefined): ChangedBy {
  if (origin === undefined || origin === CALENDAR_CHANGE_ORIGIN) return { kind: "program", id: null };
  if (origin === "sync") return { kind: "device", id: null };
  if (origin === IMPORT_CHANGE_ORIGIN) return { kind: "import", id: null };
  const [, plugin, assistant] = /^(?:plugin:(.+)|ai(?:-(.+))?)$/.exec(origin) ?? [];
  if (plugin !== undefined) return { kind: "plugin", id: plugin };
  return /^ai(?:-|$)/.test(origin) ? { kind: "assistant", id: assistant ?? null } : { kind: "person", id: origin };
}

/** Whether the person did it in this window, or had it done there. */
export function isFromHere(origin: string | undefined): boolean {
  return !["plugin", "device", "program"].includes(changedBy(origin).kind);
}

/** Whether a plug-in did it, in one of its operations or in any. */
export function isByPlugin(origin: string | undefined, pluginId: string, operation?: string): boolean {
  const { kind, id } = changedBy(origin);
  if (kind !== "plugin" || id === null) return false;
  return operation === undefined ? id.startsWith(`${pluginId}/`) : id === `${pluginId}/${operation}`;
}
