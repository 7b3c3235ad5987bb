import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";
import type { PropertyPort } from "../kit/contracts/property-port";
import { createNotePropertyPort, type PropertySource } from "../kit/property-port";
import { type PropertyDataApi, writeNoteProperty } from "../pane/note-property-write";

/** The properties of an open note, written to the vault that is open now. Null without a vault. */
export function openPropertyPort(lease: PropertySource): PropertyPort | null {
  const data = getWorkspaceScope().dataLayer as PropertyDataApi | null;
  if (!data) return null;
  return createNotePropertyPort(lease, {
    writeProperty: (noteId, key, value, request) => writeNoteProperty(noteId, key, value, { ...request, data }),
  });
}
