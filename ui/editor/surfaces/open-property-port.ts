/*
 * Joins an open note's source of properties to the vault, so that both reading and writing go
 * through one port.
 */
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { PropertyPort } from "../kit/contracts/property-port";
import { createNotePropertyPort, type PropertySource } from "../kit/property-port";
import { type PropertyDataApi, writeNoteProperty } from "../pane/note-property-write";

/** The properties of an open note, written to its vault. */
export function openPropertyPort(vault: VaultDataLayer, lease: PropertySource): PropertyPort {
  const data = vault as PropertyDataApi;
  return createNotePropertyPort(lease, {
    vault,
    // `data` comes last, so this vault wins over one in the request.
    writeProperty: (noteId, key, value, request) => writeNoteProperty(noteId, key, value, { ...request, data }),
  });
}
