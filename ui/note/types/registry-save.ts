import { isPlainObject } from "../../../shared/json/values";
import { copyPlain } from "../properties/plain-data";
import { SOURCE_REVISION_PATTERN } from "./builtins";
import type { NoteTypeFileSnapshot, NoteTypeSaveRequest } from "./note-type";
import {
  absentNoteTypeSnapshot,
  builtinOverridesEqual,
  noteTypeDefinitionsEqual,
  parseNoteTypeRegistryDocument,
  validateBuiltinTypeOverrides,
  validateNoteTypeDefinitions,
} from "./registry-file";
import { serializeNoteTypeRegistry } from "./registry-file-writer";
import { collectTemplateTitles } from "./type-names";

export type NoteTypeRegistryErrorCode =
  | "note-type-defs-invalid-request"
  | "note-type-defs-conflict"
  | "note-type-defs-repair-required"
  | "note-type-defs-unreadable";

/** A refused save. The file is as it was. */
export class NoteTypeRegistryError extends Error {
  override readonly name = "NoteTypeRegistryError";

  constructor(
    readonly code: NoteTypeRegistryErrorCode,
    message: string,
    /** The registry the request was measured against, when it got that far. */
    readonly snapshot?: NoteTypeFileSnapshot,
  ) {
    super(message);
  }
}

export interface NoteTypeSavePorts {
  /**
   * Reads, changes and writes the registry file in one turn of the file's queue. `change` gets the current bytes,
   * or null without a file, and may run more than once. The same bytes back mean that nothing is written. A file
   * that is there and can't be read fails the call.
   */
  updateFile(
    change: (current: Uint8Array | null) => Promise<{ bytes: Uint8Array | null; value: NoteTypeFileSnapshot }>,
  ): Promise<NoteTypeFileSnapshot>;
  /** Keeps the bytes that a repair is about to replace where a person finds them again. */
  keepCopy(bytes: Uint8Array): Promise<void>;
  /** The first of the notes that is locked and so can't serve as a template. */
  findLockedTemplate?(titles: readonly string[]): Promise<string | null>;
}

/** Saves types and overrides, unless the file changed since the edit began or holds something malformed. */
export function saveNoteTypeRegistry(request: NoteTypeSaveRequest, ports: NoteTypeSavePorts) {
  return replaceRegistry(request, ports, false);
}

/** Replaces a malformed registry, after a copy of it has been kept. */
export function repairNoteTypeRegistry(request: NoteTypeSaveRequest, ports: NoteTypeSavePorts) {
  return replaceRegistry(request, ports, true);
}

export function assertNoteTypeSaveRequest(request: unknown): asserts request is NoteTypeSaveRequest {
  const { baseRevision, next, builtinOverrides } = isPlainObject(request) ? request : {};
  const valid =
    (baseRevision === null || (typeof baseRevision === "string" && SOURCE_REVISION_PATTERN.test(baseRevision))) &&
    isPlainObject(next) &&
    (builtinOverrides === undefined || isPlainObject(builtinOverrides));
  if (!valid) throw invalidRequest("A note-type save requires a valid source revision and definition map.");
}

async function replaceRegistry(
  given: NoteTypeSaveRequest,
  ports: NoteTypeSavePorts,
  repair: boolean,
): Promise<NoteTypeFileSnapshot> {
  assertNoteTypeSaveRequest(given);
  const request = copyPlain(given);
  const { definitions, diagnostics } = validateNoteTypeDefinitions(request.next);
  const overrides = request.builtinOverrides && validateBuiltinTypeOverrides(request.builtinOverrides);
  const locked = await ports.findLockedTemplate?.(
    collectTemplateTitles({ definitions, builtinOverrides: overrides?.builtinOverrides }),
  );
  if (locked) throw new Error(`“${locked}” is a locked note and cannot be used as a template.`);
  const fault = diagnostics[0] ?? overrides?.diagnostics[0];
  if (fault) throw invalidRequest(fault.message);

  const kept = new Set<string>();
  return ports.updateFile(async (current) => {
    const { snapshot, raw } = current
      ? parseNoteTypeRegistryDocument(current)
      : { snapshot: absentNoteTypeSnapshot(), raw: null };
    if (snapshot.sourceRevision !== request.baseRevision) {
      const message = "The note-type registry changed after editing began.";
      throw new NoteTypeRegistryError("note-type-defs-conflict", message, snapshot);
    }
    const malformed = snapshot.state === "malformed";
    if (repair && !malformed) {
      throw invalidRequest("Explicit repair requires the current malformed registry revision.", snapshot);
    }
    if (!repair && malformed) {
      const message = "The file with your types is damaged. Settings → Types can repair it.";
      throw new NoteTypeRegistryError("note-type-defs-repair-required", message, snapshot);
    }

    const builtinOverrides = overrides?.builtinOverrides ?? snapshot.builtinOverrides;
    const unchanged =
      noteTypeDefinitionsEqual(definitions, snapshot.definitions) &&
      builtinOverridesEqual(builtinOverrides, snapshot.builtinOverrides);
    if (!repair && unchanged) return { bytes: current, value: snapshot };

    const bytes = serializeNoteTypeRegistry(definitions, repair ? null : raw, builtinOverrides);
    const written = parseNoteTypeRegistryDocument(bytes).snapshot;
    if (written.state !== "valid") throw invalidRequest("The replacement note-type registry is invalid.");
    if (repair && current && snapshot.sourceRevision && !kept.has(snapshot.sourceRevision)) {
      await ports.keepCopy(current);
      kept.add(snapshot.sourceRevision);
    }
    return { bytes, value: written };
  });
}

function invalidRequest(message: string, snapshot?: NoteTypeFileSnapshot): NoteTypeRegistryError {
  return new NoteTypeRegistryError("note-type-defs-invalid-request", message, snapshot);
}
